#pragma once

#include <pthread.h>
#include <utility>

// What a thread keeps until it ends. Use these functions instead of thread_local objects with destructors.
//
// The runtime needs the lock of the dynamic loader to register such a destructor. Another thread has this lock while it
// opens or closes a library. So all threads that need their first such object would wait for a library that loads
// slowly, and for ever for a library that waits for its own threads before it is closed.

/// Calls `end` when the calling thread ends, unless the process ends first. `end` is called once, however often the
/// thread has asked for it. It may be called again if the thread asks again while it ends.
template <void (*end)()> void callAtThreadEnd()
{
    static const pthread_key_t key = [] {
        pthread_key_t made;
        pthread_key_create(&made, [](void *) { end(); });
        return made;
    }();
    pthread_setspecific(key, &key);
}

/// An object that each thread makes when it first needs it.
template <class T> class ThreadsOwn
{
public:
    static T &get()
    {
        if (!own) {
            own = new T;
            callAtThreadEnd<end>();
        }
        return *own;
    }

private:
    static void end() { delete std::exchange(own, nullptr); }
    static inline constinit thread_local T *own = nullptr;
};
