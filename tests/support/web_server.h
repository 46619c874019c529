// A web server on this machine whose answers a test writes.
#pragma once

#include <map>
#include <netinet/in.h>
#include <stdexcept>
#include <string>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

// Sends what is kept for a path, its first lines included.
class WebServer {
  public:
    std::map<std::string, std::string> answers; // exchanged only while nobody asks
    std::string address;

    WebServer() {
        sockaddr_in place = {};
        place.sin_family = AF_INET;
        place.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof place;
        if (bind(listener, (sockaddr*)&place, size) || listen(listener, 8) ||
            getsockname(listener, (sockaddr*)&place, &size))
            throw std::runtime_error("no port");
        address = "http://127.0.0.1:" + std::to_string(ntohs(place.sin_port));
        thread = std::thread([this] {
            for (int client; (client = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC)) >= 0; close(client))
                Answer(client);
        });
    }
    ~WebServer() {
        shutdown(listener, SHUT_RDWR);
        thread.join();
        close(listener);
    }

  private:
    void Answer(int client) const {
        std::string request;
        char piece[1000];
        for (ssize_t got; request.find("\r\n\r\n") == request.npos; request.append(piece, (size_t)got))
            if ((got = recv(client, piece, sizeof piece, 0)) <= 0) return;
        const size_t start = request.find('/');
        const auto found = answers.find(request.substr(start, request.find_first_of("? ", start) - start));
        const std::string answer =
            found == answers.end() ? "HTTP/1.0 404 Missing\r\nContent-Length: 0\r\n\r\n" : found->second;
        for (size_t sent = 0; sent < answer.size();) {
            const ssize_t more = send(client, answer.data() + sent, answer.size() - sent, MSG_NOSIGNAL);
            if (more <= 0) return;
            sent += (size_t)more;
        }
        if (answer.empty()) // silent until the other one gives up
            while (recv(client, piece, sizeof piece, 0) > 0) continue;
    }

    const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    std::thread thread;
};

inline std::string Page(const std::string& body, size_t missing = 0) {
    return "HTTP/1.0 200 OK\r\nContent-Length: " + std::to_string(body.size() + missing) + "\r\n\r\n" + body;
}
