#include "app/projects.h"

#include "work/game_folders.h"

namespace cvf::hub {

Projects::Projects(PictureQueue& its_queue)
    : infos(Hub().project_rows.size()), queue(its_queue), fetched(infos.size()) {}

Projects::~Projects() {
    stop = true;
    if (fetcher.joinable()) fetcher.join();
}

void Projects::Fetch(const std::string& server, const WebAccess& web) {
    for (size_t i = 0; i < infos.size() && !stop; i++) {
        const ProjectRow& row = Hub().project_rows[i];
        const std::string stem = CacheDir() + "/projects/" + row.repo;
        const ProjectFacts facts =
            FetchProject(stem + ".json", server + "/repos/" + row.owner + "/" + row.repo, web);
        {
            std::lock_guard lock(mutex);
            fetched[i] = facts;
        }
        Picture picture;
        if (FetchPicture(stem + "_card", row.grid_url, web, &picture)) queue.Add(&infos[i].card, picture);
        if (FetchPicture(stem + "_hero", row.hero_url, web, &picture)) queue.Add(&infos[i].hero, picture);
    }
}

void Projects::Start(bool online, const std::string& server) {
    if (infos.empty()) return;
    queue.readers++;
    fetcher = std::thread([this, online, server = server.empty() ? "https://api.github.com" : server] {
        Fetch(server, {online, stop});
        queue.readers--;
    });
}

void Projects::TakeFacts() {
    std::lock_guard lock(mutex);
    for (size_t i = 0; i < infos.size(); i++) infos[i].facts = fetched[i];
}

} // namespace cvf::hub
