#pragma once

#include <arpa/inet.h>
#include <stdexcept>
#include <string>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

/// Returns a TCP port for a program that the test starts. The port is below those that the system gives to clients,
/// which could take it before the program listens. While this process lives, no other test gets it, nor the one 10
/// above it, which a node uses for commands.
inline uint16_t reservePort()
{
    constexpr unsigned first = 10000, count = 20000;
    for (unsigned i = 0; i < count; i++) {
        const auto port = uint16_t(first + (unsigned(getpid()) * 31 + i) % count);
        if (port / 10 % 2)
            continue;

        // Only one process at a time can hold this name, and the name disappears with the process.
        sockaddr_un name{};
        name.sun_family = AF_UNIX;
        const std::string text = "quirn-test-port-" + std::to_string(port);
        text.copy(name.sun_path + 1, text.size());
        const auto length = socklen_t(offsetof(sockaddr_un, sun_path) + 1 + text.size());
        const int mark = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
        if (bind(mark, reinterpret_cast<sockaddr *>(&name), length)) {
            close(mark);
            continue;
        }

        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        const int probe = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        const int yes = 1;
        setsockopt(probe, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof(yes));
        const bool isFree = !bind(probe, reinterpret_cast<sockaddr *>(&address), sizeof(address)) && !listen(probe, 1);
        close(probe);
        if (isFree)
            return port; // the socket stays open, to hold the name
        close(mark);
    }
    throw std::runtime_error("No TCP port is free");
}
