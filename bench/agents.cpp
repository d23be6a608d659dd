#include "tests/kit/agents.h"
#include "bench/report.h"
#include "platform/threads/semaphore.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <vector>

// What a request to an agent in the same process costs beside the work of its activity: it is sent, served and answered
// with one row of 100 bytes. Against handing it to another thread and back, which alone would cost so much.

static double microseconds(unsigned count, const std::function<void()> &once)
{
    auto start = std::chrono::steady_clock::now();
    for (unsigned i = 0; i < count; i++)
        once();
    return std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count() / count;
}

static double ofHandOver()
{
    constexpr unsigned count = 20000;
    Semaphore there, back;
    std::thread other([&] {
        for (unsigned i = 0; i < count; i++) {
            there.wait();
            back.signal();
        }
    });
    double time = microseconds(count, [&] {
        there.signal();
        back.wait();
    });
    other.join();
    return time;
}

static void ask()
{
    static thread_local const Owned<quirnmem::IRowManager> rowManager(quirnmem::createRowManager());
    Request request(rowManager.get());
    request.send("");
    while (request.receive().activityId != 7) // its statistics come first
        ;
}

/// Of several attempts, taken in turn, the best of each.
int main()
{
    const std::string row(100, 'x');
    LocalAgents agents([&](TestActivity &activity) { return activity.answer(row); });
    double request = 1e9, handOver = 1e9;
    for (int attempt = 0; attempt < 7; attempt++) {
        request = std::min(request, microseconds(50000, ask));
        handOver = std::min(handOver, ofHandOver());
    }
    std::printf("# request %.2f us, hand-over %.2f us\n", request, handOver);
    report("agent_request_by_thread_hand_over", request / handOver, atMost, 0.3);
    return exitStatus();
}
