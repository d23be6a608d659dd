#include "platform/threads/thread.h"
#include "platform/core/keptfailure.h"
#include "platform/threads/carry.h"
#include "platform/threads/keptthread.h"

/// The state of a thread that the threads which join it need.
struct Thread::Life
{
    /// Waits for the system to finish a thread that has ended and no longer takes the lock.
    void reap() NEEDS_LOCK(lock)
    {
        if (unjoined)
            pthread_join(handle, nullptr);
        unjoined = false;
    }

    Mutex lock;
    Condition ended;
    bool running GUARDED_BY(lock) = false;
    bool unjoined GUARDED_BY(lock) = false; // `handle` is a system thread that still has to be joined
    pthread_t handle GUARDED_BY(lock) = 0;
};

Thread::Thread(const char *name) : name(name ? name : ""), isReused(false), life(std::make_shared<Life>()) {}
Thread::Thread(const char *name, Reused) : name(name ? name : ""), isReused(true), life(std::make_shared<Life>()) {}

Thread::~Thread()
{
    LockScope block(life->lock);
    if (life->unjoined)
        pthread_detach(life->handle);
    life->unjoined = false;
}

void Thread::start(bool inheritThreadContext)
{
    auto mine = life; // the thread may release this object before this call ends
    LockScope block(mine->lock);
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
        mine->handle = startSystems(mine, std::move(body));
    } catch (...) {
        Release();
        throw;
    }
    mine->unjoined = !isReused;
    mine->running = true;
}

/// Returns 0 for a reused thread, which stores its own id.
pthread_t Thread::startSystems(std::shared_ptr<Life> mine, std::function<void()> body)
{
    auto end = [mine] {
        LockScope block(mine->lock);
        mine->running = false;
        mine->ended.notify_all();
    };
    if (isReused) {
        std::function<void()> afterwards = std::move(end), enter = [mine, body = std::move(body)] {
            {
                LockScope block(mine->lock);
                mine->handle = pthread_self();
            }
            body();
        };
        KeptThread::take()->run(queryName(), std::move(enter), std::move(afterwards));
        return 0;
    }
    return startSystemThread(queryName(), 0, [body = std::move(body), end = std::move(end)] {
        body();
        end();
    });
}

bool Thread::join(unsigned ms)
{
    auto mine = life;
    LockScope block(mine->lock);
    REQUIRE_AS(!mine->running || !pthread_equal(mine->handle, pthread_self()), "a thread cannot join itself");
    if (!mine->ended.wait(mine->lock, ms, [&]() NEEDS_LOCK(mine->lock) { return !mine->running; }))
        return false;
    mine->reap();
    return true;
}

bool Thread::isRunning() const
{
    LockScope block(life->lock);
    return life->running;
}

/// Waits for a start, runs the body once, and repeats this.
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
    bool begun = false; // only the owner uses it: there is a run that was not joined yet
    // The semaphores pass these from one thread to the other.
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
