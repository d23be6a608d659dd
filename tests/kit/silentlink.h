#pragma once

// A link to a server of this machine, which can fall silent: then all packets from its clients are lost before the
// system confirms them, as if the server's machine were off.

#include <arpa/inet.h>
#include <linux/filter.h>
#include <mutex>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <vector>

class SilentLink
{
public:
    explicit SilentLink(uint16_t serverPort) : serverPort(serverPort), ends{open()}
    {
        sockaddr_in own = at(0);
        socklen_t size = sizeof(own);
        if (bind(ends[0], reinterpret_cast<sockaddr *>(&own), size) != 0 || listen(ends[0], 100) != 0 ||
            getsockname(ends[0], reinterpret_cast<sockaddr *>(&own), &size) != 0)
            abort();
        port = ntohs(own.sin_port);
        acceptor = std::thread([this] { acceptAll(); });
    }
    ~SilentLink()
    {
        shutdown(ends[0], SHUT_RDWR);
        acceptor.join();
        for (int end : ends)
            shutdown(end, SHUT_RDWR);
        for (std::thread &each : passing)
            each.join();
        for (int end : ends)
            close(end);
    }
    SilentLink(const SilentLink &) = delete;
    SilentLink &operator=(const SilentLink &) = delete;

    void setSilent(bool on)
    {
        std::lock_guard<std::mutex> block(lock);
        isSilent = on;
        for (int end : ends)
            filter(end);
    }

    uint16_t port = 0; // for the clients

private:
    void filter(int end) const
    {
        sock_filter drop = BPF_STMT(BPF_RET | BPF_K, 0);
        const sock_fprog program{1, &drop};
        setsockopt(end, SOL_SOCKET, isSilent ? SO_ATTACH_FILTER : SO_DETACH_FILTER, &program, sizeof(program));
    }
    static int open() { return socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0); }
    static sockaddr_in at(uint16_t port)
    {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        return address;
    }
    void acceptAll()
    {
        for (int client; (client = accept4(ends[0], nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
            const int server = open();
            const sockaddr_in address = at(serverPort);
            if (connect(server, reinterpret_cast<const sockaddr *>(&address), sizeof(address)) != 0)
                shutdown(client, SHUT_RDWR);
            std::lock_guard<std::mutex> block(lock);
            ends.insert(ends.end(), {client, server});
            filter(client); // it may have connected just before
            passing.emplace_back([=] { pass(client, server); });
            passing.emplace_back([=] { pass(server, client); });
        }
    }
    static void pass(int from, int to)
    {
        char bytes[0x10000];
        for (ssize_t got; (got = read(from, bytes, sizeof(bytes))) > 0;)
            for (ssize_t sent = 0; sent < got;) {
                const ssize_t more = send(to, bytes + sent, size_t(got - sent), MSG_NOSIGNAL);
                if (more < 0)
                    break;
                sent += more;
            }
        shutdown(to, SHUT_WR);
    }

    const uint16_t serverPort;
    std::mutex lock;
    bool isSilent = false;
    std::vector<int> ends; // the first one accepts clients
    std::vector<std::thread> passing;
    std::thread acceptor;
};
