#include "app/art.h"

#include "dash/frame.h"
#include "work/game_folders.h"
#include "work/image.h"

#include <fstream>
#include <iterator>

namespace cvf::hub {

Art::Art(int game_count) : games((size_t)game_count) {}

Art::~Art() {
    stop = true;
    if (reader.joinable()) reader.join();
}

void Art::Read(const std::string& name, TextureRef* target) {
    if (stop) return;
    std::ifstream file(LauncherDir() + "/../share/art/" + name, std::ios::binary);
    const std::string bytes{std::istreambuf_iterator<char>(file), {}};
    Pending picture = {target, 0, 0, {}};
    if (!DecodeImageRgba(bytes, &picture.width, &picture.height, &picture.rgba)) return;
    std::lock_guard lock(mutex);
    pending.insert(pending.begin(), std::move(picture));
}

// What is seen first comes first.
void Art::Start() {
    reader = std::thread([this] {
        for (size_t i = 0; i < games.size(); i++) {
            const std::string folder = Catalog()[i].id + std::string("/");
            Read(folder + "hero.png", &games[i].hero);
            Read(folder + "grid.png", &games[i].grid);
            Read(folder + "logo.png", &games[i].logo);
        }
        Read("header.png", &header);
        all_read = true;
    });
}

void Art::UploadPending() {
    std::unique_lock lock(mutex);
    if (pending.empty() && all_read) return;
    dash::KeepMoving(0.2);                                     // there is more to come
    if (pending.empty() || ImGui::GetFrameCount() < 3) return; // the page itself comes first
    const Pending picture = std::move(pending.back());
    pending.pop_back();
    lock.unlock();
    *picture.target = CreateTexture(picture.width, picture.height, picture.rgba.data());
}

} // namespace cvf::hub
