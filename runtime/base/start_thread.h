// Starts a thread on machines that may refuse one: there is a limit to them, and to memory.
#pragma once

#include <system_error>
#include <thread>
#include <utility>

template <typename Body> bool start_thread(std::thread* thread, Body&& body) {
    try {
        *thread = std::thread(std::forward<Body>(body));
        return true;
    } catch (const std::system_error&) {
        return false;
    }
}
