/*
 * Puts load on a server in two ways. loadWithWrk runs the wrk program, which asks as fast as
 * replies come, and reads the rate from its output. waitSteadily instead fixes the rate, splits it
 * over two threads with a SteadyClient each, and gathers how long the requests waited. A
 * SteadyClient alternates between sending what is due on idle connections and taking replies with
 * epoll, until all requests of the round are answered.
 */
#pragma once

// Clients on many connections: as fast as the server lets them, or at a steady rate.

#include "bench/servers.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <functional>
#include <sys/epoll.h>

// Shared by both ways of asking: wrk opens this many, and the steady clients divide them among
// themselves.
constexpr unsigned numConnections = 64;
constexpr std::chrono::milliseconds steadyRound(400);

/// Requests a second. `what`: the path, or that of / and more options, quoted for the shell.
inline double loadWithWrk(uint16_t port, unsigned seconds, const std::string &what, unsigned numThreads = 2)
{
    // The quoted path follows the port without a space, so the shell joins both into one argument.
    std::string command = "wrk -t" + std::to_string(numThreads) + " -c" + std::to_string(numConnections) + " -d" +
                          std::to_string(seconds) + "s http://127.0.0.1:" + std::to_string(port) + what;
    FILE *output = popen(command.c_str(), "r");
    double rate = 0;
    bool hasErrors = false;
    // A rate that is never printed stays 0 and fails the test below. wrk mentions bad statuses and
    // socket errors only when there were some, so the mere words count as failure.
    for (char line[256]; output && fgets(line, sizeof(line), output);) {
        sscanf(line, "Requests/sec: %lf", &rate);
        hasErrors |= strstr(line, "Non-2xx") || strstr(line, "Socket errors");
    }
    // pclose also gives the exit status of the shell, which is not zero when wrk cannot be found.
    if (!output || pclose(output) || hasErrors || rate <= 0)
        throw std::runtime_error("wrk failed, or had errors from a server");
    return rate;
}

/// Asks at a steady rate on many connections. A request that finds none free has begun to wait, too.
class SteadyClient
{
public:
    using Path = std::function<std::string()>; // of the next request
    SteadyClient(uint16_t port, unsigned count, std::chrono::nanoseconds interval, Path path)
        : path(std::move(path)), interval(interval)
    {
        for (unsigned i = 0; i < count; i++) {
            connections.emplace_back(port);
            // The event carries the index of the connection, which also serves for begun and idle.
            epoll_event event{EPOLLIN, {.u32 = i}};
            epoll_ctl(events, EPOLL_CTL_ADD, connections.back().handle(), &event);
            idle.push_back(i);
        }
        begun.resize(count);
    }
    ~SteadyClient() { close(events); }
    SteadyClient(const SteadyClient &) = delete;
    SteadyClient &operator=(const SteadyClient &) = delete;

    void run()
    {
        const auto end = std::chrono::steady_clock::now() + steadyRound;
        due = std::chrono::steady_clock::now();
        // Goes on past the end while requests are still due or unanswered, so a slow server gets
        // the same number of requests but makes the round longer. An interval of 100 us means
        // about 4000 of them.
        while (due < end || idle.size() < connections.size()) {
            sendWhatIsDue(end);
            takeReplies();
        }
        // A tenth of the round, 40 ms, is allowed for the last replies.
        keptItsRate = std::chrono::steady_clock::now() < end + steadyRound / 10;
    }

    std::vector<double> waits; // us
    bool keptItsRate = false;

private:
    void sendWhatIsDue(std::chrono::steady_clock::time_point end)
    {
        // The schedule moves on by whole intervals, not from the present moment, so requests that
        // are late are made up for and the rate holds.
        for (auto now = std::chrono::steady_clock::now(); due <= now && due < end && !idle.empty(); due += interval) {
            // If no connection was free before, the wait counts from the time the request was due.
            // Due at 1000 us, sent at 1300 and answered at 1400, it waited 400 us, not 100.
            begun[idle.back()] = hadToWait ? due : now; // the client's own delay is not the server's
            connections[idle.back()].send(path());
            idle.pop_back();
        }
        hadToWait = idle.empty();
    }
    void takeReplies()
    {
        epoll_event ready[numConnections];
        auto left =
            std::max(std::chrono::nanoseconds(due - std::chrono::steady_clock::now()), std::chrono::nanoseconds(0))
                .count();
        // Split into seconds and nanoseconds. epoll_wait takes whole milliseconds, which is too
        // coarse for intervals of microseconds.
        timespec pause{time_t(left / 1000000000), long(left % 1000000000)};
        const bool mayPause = !idle.empty();
        // With a connection idle, sleeps no longer than until the next request is due. With none,
        // only a reply can help, so there is no time limit.
        int count = epoll_pwait2(events, ready, numConnections, mayPause ? &pause : nullptr, nullptr);
        // An interrupted wait gives -1; the loop is skipped and run() comes round again.
        for (int i = 0; i < count; i++) {
            const unsigned connection = ready[i].data.u32;
            if (connections[connection].receive().empty())
                throw std::runtime_error("A request failed");
            waits.push_back(
                std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - begun[connection])
                    .count());
            idle.push_back(connection);
        }
    }

    const Path path;
    const std::chrono::nanoseconds interval;
    // Initialised before the constructor's body, which registers the connections with it.
    const int events = epoll_create1(EPOLL_CLOEXEC);
    std::deque<Connection> connections;
    std::vector<std::chrono::steady_clock::time_point> begun; // by connection
    // Indexes of connections without a request under way, used as a stack: the one freed last is
    // taken first.
    std::vector<unsigned> idle;
    std::chrono::steady_clock::time_point due;
    bool hadToWait = false;
};

struct Waits // us
{
    // The infinite default makes a failed round lose against any measured one when compared.
    double median = 1, slowest = INFINITY; // hundredth
    bool operator<(const Waits &other) const { return slowest < other.slowest; }
};

/// Endless when the rate could not be kept: then the waits say nothing about the server.
inline Waits waitSteadily(uint16_t port, double rate, const SteadyClient::Path &path)
{
    constexpr unsigned numThreads = 2;
    // Each thread sends its share: at 20000 requests a second, one every 100000 ns.
    const std::chrono::nanoseconds interval(int64_t(1e9 * numThreads / rate));
    // A SteadyClient can be neither copied nor moved, and the threads keep references; a deque
    // builds its elements in place and leaves them there.
    std::deque<SteadyClient> clients;
    // Each client has its own copy of path, but the copies are called from two threads at once, so
    // whatever state they share must allow that.
    for (unsigned i = 0; i < numThreads; i++)
        clients.emplace_back(port, numConnections / numThreads, interval, path);
    std::vector<std::thread> threads;
    for (SteadyClient &client : clients)
        threads.emplace_back([&client] { client.run(); });
    for (std::thread &thread : threads)
        thread.join();
    std::vector<double> all;
    for (SteadyClient &client : clients) {
        // One client that fell behind makes the whole result void, with the infinite default.
        if (!client.keptItsRate)
            return {};
        all.insert(all.end(), client.waits.begin(), client.waits.end());
    }
    std::sort(all.begin(), all.end());
    // Of 8000 sorted waits these are numbers 4000 and 7920, counted from 0. Each client sends at
    // least one request, so the vector is not empty.
    return {all[all.size() / 2], all[all.size() * 99 / 100]};
}
