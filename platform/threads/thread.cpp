#include "platform/threads/thread.h"
#include "platform/core/keptfailure.h"
#include "platform/threads/carry.h"
#include "platform/threads/keptthread.h"

#include <chrono>

/// One thread's life as its joiners see it.
struct Thread::Life
{
    /// Waits for the system's part of a thread that has ended. Under the lock, which that thread no longer takes.
    void reap()
    {
        if (unjoined)
            pthread_join(handle, nullptr);
        unjoined = false;
    }

    std::mutex lock;
    std::condition_variable ended;
    bool running = false;
    bool unjoined = false; // `handle` is a thread of its own
    pthread_t handle = 0;
};

Thread::Thread(const char *name) : name(name ? name : ""), isReused(false), life(std::make_shared<Life>()) {}
Thread::Thread(const char *name, Reused) : name(name ? name : ""), isReused(true), life(std::make_shared<Life>()) {}

Thread::~Thread()
{
    std::lock_guard<std::mutex> block(life->lock);
    if (life->unjoined)
        pthread_detach(life->handle);
    life->unjoined = false;
}

void Thread::start(bool inheritThreadContext)
{
    auto mine = life; // the thread may have let go of this object before this call ends
    std::lock_guard<std::mutex> block(mine->lock);
    REQUIRE_AS(!mine->running, "!isRunning()");
    mine->reap();

    auto context = std::make_shared<CarriedContext>();
    if (inheritThreadContext)
        *context = CarriedContext::capture();
    auto body = [this, context] {
        context->run([this] {
            try {
                run();
            } catch (...) {
                reportFailure(queryName());
            }
            callThreadTerminationHooks(isReused);
            Release();
        });
    };
    Link();
    try {
        startSystems(mine, std::move(body));
    } catch (...) {
        Release();
        throw;
    }
    mine->running = true;
}

/// Under the lock of `mine`.
void Thread::startSystems(std::shared_ptr<Life> mine, std::function<void()> body)
{
    auto end = [mine] {
        std::lock_guard<std::mutex> block(mine->lock);
        mine->running = false;
        mine->ended.notify_all();
    };
    if (isReused) {
        std::function<void()> afterwards = std::move(end), enter = [mine, body = std::move(body)] {
            {
                std::lock_guard<std::mutex> block(mine->lock);
                mine->handle = pthread_self();
            }
            body();
        };
        KeptThread::take()->run(queryName(), std::move(enter), std::move(afterwards));
        return;
    }
    mine->handle = startSystemThread(queryName(), 0, [body = std::move(body), end = std::move(end)] {
        body();
        end();
    });
    mine->unjoined = true;
}

bool Thread::join(unsigned ms)
{
    auto mine = life;
    std::unique_lock<std::mutex> block(mine->lock);
    REQUIRE_AS(!mine->running || !pthread_equal(mine->handle, pthread_self()), "a thread cannot join itself");
    auto hasEnded = [&] { return !mine->running; };
    if (ms == WAIT_FOREVER)
        mine->ended.wait(block, hasEnded);
    else if (!mine->ended.wait_until(block, std::chrono::steady_clock::now() + std::chrono::milliseconds(ms), hasEnded))
        return false;
    mine->reap();
    return true;
}

bool Thread::isRunning() const
{
    std::lock_guard<std::mutex> block(life->lock);
    return life->running;
}

/// Alternates between waiting for a start and one run of the body.
class CThreadedPersistent::Runner : public Thread
{
public:
    Runner(const char *name, IThreaded *body) : Thread(name, reused), body(body) {}

    int run() override
    {
        for (;;) {
            begin.wait();
            if (quit)
                return 0;
            context.run([this] {
                try {
                    body->threadmain();
                } catch (...) {
                    failure.keepCurrent();
                }
                callThreadTerminationHooks(true);
            });
            done.signal();
        }
    }

    IThreaded *const body;
    Semaphore begin, done;
    bool begun = false; // the owner's: a run that is not joined yet
    // Handed over by the semaphores.
    bool quit = false;
    CarriedContext context;
    KeptFailure failure;
};

CThreadedPersistent::CThreadedPersistent(const char *name, IThreaded *body) : runner(new Runner(name, body)) {}

CThreadedPersistent::~CThreadedPersistent()
{
    join(WAIT_FOREVER, false);
    runner->quit = true;
    runner->begin.signal();
    runner->join();
}

void CThreadedPersistent::start(bool inheritThreadContext)
{
    REQUIRE_AS(!runner->begun, "the run before was joined");
    if (!runner->isRunning())
        runner->start();
    if (inheritThreadContext)
        runner->context = CarriedContext::capture();
    runner->begun = true;
    runner->begin.signal();
}

bool CThreadedPersistent::join(unsigned ms, bool passFailureOn)
{
    if (!runner->begun)
        return true;
    if (!runner->done.wait(ms))
        return false;
    runner->begun = false;
    KeptFailure failure = std::move(runner->failure);
    if (passFailureOn)
        failure.throwIfAny();
    return true;
}
