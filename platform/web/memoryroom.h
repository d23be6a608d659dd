#pragma once

#include "platform/core/types.h"

#include <atomic>
#include <functional>
#include <memory>

class IException;
class ISocket;

/// Returns a number for the client at the other end. It is the same for all addresses that one client may have.
uint64_t keyOfClient(const ISocket &socket);

/// Limits the memory that all replies of a node use together.
class ReplyMemory
{
public:
    void set(uint64_t bytes) { limit = bytes; } // the default is 1 GiB
    bool isExceeded() const { return inUse > limit; }

private:
    friend class ReplyRoom;
    std::atomic<uint64_t> limit{1 << 30}, inUse{0};
};
extern ReplyMemory replyMemory;

/// The memory of an HTTP reply, which is held until the reply was sent completely. Data that moves from a result to its
/// reply counts twice for that time. Small amounts are not counted, because all threads share the sum.
class ReplyRoom
{
public:
    /// `reply` is what all parts of the same reply hold together. It has to exist as long as this object.
    explicit ReplyRoom(std::atomic<uint64_t> *reply = nullptr) : reply(reply) {}
    ReplyRoom(const ReplyRoom &) = delete;
    ReplyRoom &operator=(const ReplyRoom &) = delete;
    ~ReplyRoom()
    {
        size = 0;
        if (counted)
            count();
    }

    void add(uint64_t bytes)
    {
        size += bytes;
        if (size - counted >= step)
            count();
    }
    /// Sets the total, which may be more or less than before.
    void hold(uint64_t bytes)
    {
        size = bytes;
        if (size >= counted + step || size + step <= counted)
            count();
    }
    /// Sets the total. Throws error 3212 if all replies together exceed the limit. It is an error for operators if the
    /// others hold most of it.
    void holdWithinLimit(uint64_t bytes)
    {
        size = bytes;
        if (size >= counted + step)
            countWithinLimit();
    }

private:
    static constexpr uint64_t step = 0x10000;

    void count();
    void countWithinLimit();

    std::atomic<uint64_t> *const reply;
    uint64_t size = 0, counted = 0;
};

/// The memory of a request: its text, and its tree if that is large.
///
/// The process knows all requests that hold much. If they need more than the limit together, the largest request of the
/// client that holds most is refused. So a request that holds little never fails because of others. A refused request
/// no longer counts, because it is about to end.
class RequestRoom
{
public:
    static void setLimit(uint64_t bytes); // for all requests together; the default is 1 GiB

    void setClient(uint64_t key) { client = key; } // call it first; 0: not known
    /// Throws error 3213 if the request was refused.
    void add(uint64_t bytes)
    {
        size += bytes;
        if (size >= due)
            count();
    }
    /// Call one of these when no thread will call `add` for a while. If the request is refused meanwhile, any thread
    /// may call `end`, which has to be brief.
    template <class F> void leave(F end)
    {
        if (holder)
            hold(size, std::move(end));
    }
    void leave(uint64_t bytes, std::function<void()> end); ///< with the total that the request holds for that time
    void goOn()                                            ///< from now on, `end` is not called
    {
        if (holder)
            stay();
    }

    bool isRefused() const;
    /// Returns error 3213. It is an error for operators if the request alone would have had enough memory.
    IException *makeRefusal() const;

private:
    static constexpr uint64_t step = 0x10000; // the smallest amount that is counted while a thread reads the request
    struct Holder;
    struct Holders;
    struct Release
    {
        void operator()(Holder *) const noexcept;
    };
    void count();
    void stay();
    void hold(uint64_t bytes, std::function<void()> end);

    uint64_t client = 0, size = 0;
    uint64_t due = step;                     // the next total that has to be counted
    std::unique_ptr<Holder, Release> holder; // null: the request holds little
};
