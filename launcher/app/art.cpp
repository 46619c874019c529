#include "app/art.h"

#include "work/game_folders.h"

namespace cvf::hub {

Art::Art(int game_count, PictureQueue& its_queue) : games((size_t)game_count), queue(its_queue) {}

Art::~Art() {
    stop = true;
    if (reader.joinable()) reader.join();
}

std::string Art::Status() const {
    std::lock_guard lock(mutex);
    return status;
}

void Art::SetStatus(const char* text) {
    std::lock_guard lock(mutex);
    status = text;
}

static std::string PackagedArt() { return LauncherDir() + "/../share/art/"; }

static std::string Address(const std::string& path) {
    if (path.empty() || path.starts_with("https://")) return path;
    return Hub().art_base_url.empty() ? "" : Hub().art_base_url + path;
}

bool Art::Read(const GameInfo& game, const char* kind, const std::string& path, const WebAccess& web,
               Picture* out) {
    if (stop) return false;
    const std::string url = Address(path),
                      stem = CacheDir() + "/art/" + std::to_string(game.art_id) + "/" + kind;
    if (!url.empty()) {
        if (FetchPicture(stem, url, {false, stop}, out)) return true;
        if (web.online) SetStatus("Downloading game art");
        if (FetchPicture(stem, url, web, out)) return true;
        failed = true;
    }
    return ReadPicture(PackagedArt() + game.id + "/" + kind + ".png", out);
}

// What is seen first comes first.
void Art::ReadAll(const WebAccess& web) {
    Picture picture, backdrop;
    for (size_t i = 0; i < games.size(); i++) {
        const GameInfo& game = Catalog()[i];
        if (Read(game, "hero", game.hero_url, web, &picture)) {
            if (MakeBackdrop(picture, &backdrop)) queue.Add(&games[i].backdrop, backdrop);
            queue.Add(&games[i].hero, picture);
        }
        if (Read(game, "logo", game.logo_path, web, &picture)) queue.Add(&games[i].logo, picture);
        if (Read(game, "grid", game.grid_path, web, &picture)) queue.Add(&games[i].grid, picture);
    }
    if (ReadPicture(PackagedArt() + "header.png", &picture)) queue.Add(&header, picture);
    SetStatus(failed ? "Some game art could not be downloaded; it is tried again next time." : "");
}

void Art::Start(bool online) {
    queue.readers++;
    reader = std::thread([this, online] {
        ReadAll({online, stop});
        queue.readers--;
    });
}

} // namespace cvf::hub
