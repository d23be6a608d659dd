#pragma once

#include "platform/core/types.h"

#include <atomic>

/// Limits the memory that all replies, or all requests, of a node use together.
class MemoryLimit
{
public:
    /// Takes memory from others for an object that then holds `size` bytes. Returns false if there is still too little.
    using MakeRoom = bool (*)(uint64_t size);

    MemoryLimit(int code, const char *refusal, MakeRoom makeRoom = nullptr)
        : code(code), refusal(refusal), makeRoom(makeRoom)
    {
    }
    void set(uint64_t bytes) { limit = bytes; } // the default is 1 GiB
    bool isExceeded() const { return inUse > limit; }

private:
    friend class MemoryRoom;
    const int code;
    const char *const refusal;
    const MakeRoom makeRoom; // may be null
    std::atomic<uint64_t> limit{1 << 30}, inUse{0};
};
extern MemoryLimit replyMemory;   // throws error 3212
extern MemoryLimit requestMemory; // throws error 3213

/// The memory that one reply or request holds until it ends. Small amounts are not counted, because all threads share
/// the sum.
class MemoryRoom
{
public:
    explicit MemoryRoom(MemoryLimit &all) : all(all) {}
    MemoryRoom(const MemoryRoom &) = delete;
    MemoryRoom &operator=(const MemoryRoom &) = delete;
    ~MemoryRoom()
    {
        if (counted)
            all.inUse -= counted;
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
    /// Sets the total. Throws if all of them together exceed the limit.
    void holdWithinLimit(uint64_t bytes)
    {
        size = bytes;
        if (size >= counted + step)
            countWithinLimit();
    }
    void addWithinLimit(uint64_t bytes) { holdWithinLimit(size + bytes); }

private:
    static constexpr uint64_t step = 0x10000;

    void count();
    void countWithinLimit();

    MemoryLimit &all;
    uint64_t size = 0, counted = 0;
};

/// The memory of an HTTP reply, which is held until the reply was sent completely. Data that moves from a result to its
/// reply counts twice for that time.
class ReplyRoom : public MemoryRoom
{
public:
    ReplyRoom() : MemoryRoom(replyMemory) {}
};

/// The memory of a request: its text, and its tree if that is large.
class RequestRoom : public MemoryRoom
{
public:
    RequestRoom() : MemoryRoom(requestMemory) {}
};
