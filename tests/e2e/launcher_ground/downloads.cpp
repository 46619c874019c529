// downloads ADDRESS...: fetches all at once, each in a task as the launcher's pages do, and prints for each
// the seconds it took, the bytes received and the answer. With "close" first, the owner of the tasks goes
// away after half a second, and the program prints how long that took.
#include "work/download.h"

#include <chrono>
#include <cstdio>
#include <cstring>
#include <memory>
#include <vector>

static double Now() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

struct Fetch {
    std::string answer, body;
    double seconds = 0;
    cvf::Task task; // last: its thread ends before the texts do
};

int main(int count, char** words) {
    const bool close = count > 1 && !std::strcmp(words[1], "close");
    std::vector<std::unique_ptr<Fetch>> all;
    for (int i = close ? 2 : 1; i < count; i++) {
        Fetch& fetch = *all.emplace_back(std::make_unique<Fetch>());
        fetch.task.Start("", [&fetch, address = std::string(words[i])](cvf::Task& task) {
            const double start = Now();
            fetch.answer = cvf::Download(address, fetch.body, &task);
            fetch.seconds = Now() - start;
            return fetch.answer;
        });
    }
    if (close) {
        std::getchar(); // when the server has been asked for all
        const double start = Now();
        all.clear();
        std::printf("%.2f\n", Now() - start);
        return 0;
    }
    for (auto& fetch : all) {
        while (fetch->task.TakeResult(nullptr) == 0)
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        std::printf("%.1f\t%zu\t%s\n", fetch->seconds, fetch->body.size(), fetch->answer.c_str());
    }
}
