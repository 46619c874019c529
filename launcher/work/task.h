// One background job of the launcher: its body runs on a thread of its own while the interface asks each
// frame for state, status line and progress, may ask it to stop, and takes the outcome once it has ended.
#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <thread>

namespace cvf {

enum TaskState : int { Idle, Running, Done, Failed, Cancelled };

class Task {
  public:
    // Answers nothing when the job is done, otherwise the sentence that the player reads. Having stopped
    // because of `cancel` it answers "Cancelled."; a job that finished all the same is done.
    using Body = std::function<std::string(Task&)>;

    Task() = default;
    Task(const Task&) = delete;
    ~Task(); // asks a running body to stop and waits for it

    // Start and TakeResult belong to one thread, the interface's.
    bool Start(std::string status, Body body); // refused while a job runs, or when there is no thread for it
    int TakeResult(std::string* out);          // the ended state, once; otherwise 0

    void SetStatus(std::string text);
    std::string Status() const;
    float Progress() const; // of 1; negative while the amount is unknown

    std::atomic<int> state = Idle;
    std::atomic<bool> cancel = false;
    std::atomic<long long> done = 0;  // in the body's own unit
    std::atomic<long long> total = 0; // below 1: unknown

  private:
    void Run(const Body& body);

    std::thread thread;
    mutable std::mutex mutex; // of the two texts
    std::string status;
    std::string result;
};

} // namespace cvf
