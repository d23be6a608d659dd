#pragma once

#include "platform/core/types.h"

#include <atomic>

/// What all replies, or all requests, of a node may hold in memory together.
class MemoryLimit
{
public:
    /// Takes memory from others, for somebody who then holds `size` bytes. False if there is still too little.
    using MakeRoom = bool (*)(uint64_t size);

    MemoryLimit(int code, const char *refusal, MakeRoom makeRoom = nullptr)
        : code(code), refusal(refusal), makeRoom(makeRoom)
    {
    }
    void set(uint64_t bytes) { limit = bytes; } // 1 GiB at first
    bool isExceeded() const { return inUse > limit; }

private:
    friend class MemoryRoom;
    const int code;
    const char *const refusal;
    const MakeRoom makeRoom; // may be null
    std::atomic<uint64_t> limit{1 << 30}, inUse{0};
};
extern MemoryLimit replyMemory;   // 3212
extern MemoryLimit requestMemory; // 3213

/// What one of them holds until its end. Small ones are not counted: all threads share the sum.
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
    /// So many in all, more or fewer than before.
    void hold(uint64_t bytes)
    {
        size = bytes;
        if (size >= counted + step || size + step <= counted)
            count();
    }
    /// So many in all. Throws beyond the limit.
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

/// Of an HTTP reply, which stays until all of it has been sent. What moves from a result into its reply counts twice
/// meanwhile.
class ReplyRoom : public MemoryRoom
{
public:
    ReplyRoom() : MemoryRoom(replyMemory) {}
};

/// Of a request: its text, and its tree where that is large.
class RequestRoom : public MemoryRoom
{
public:
    RequestRoom() : MemoryRoom(requestMemory) {}
};
