#include "platform/core/buffer.h"
#include "platform/core/longblock.h"

#include <algorithm>
#include <cstdlib>

void MemoryBuffer::raiseShortData(size_t wanted, unsigned left)
{
    throwErrorf(errorBadData, "Unexpected end of data (%zu bytes wanted, %u left)", wanted, left);
}

void MemoryBuffer::grow(size_t more)
{
    REQUIRE_AS(!foreign, "the buffer is not read-only");
    constexpr uint64_t most = 0xFFFFFFFF;
    if (more > most || used + more > most)
        throwOutOfMemory(more);
    uint64_t wider = std::min(std::max<uint64_t>({used + more, uint64_t(room) * 2, 64}), most);
    void *block = reallocBlock(bytes, used, wider);
    if (!block)
        throwOutOfMemory(wider);
    bytes = static_cast<uint8_t *>(block);
    room = unsigned(wider);
}

MemoryBuffer &MemoryBuffer::appendGrowing(size_t length, const void *added)
{
    // The bytes may be part of this buffer, which is about to move.
    uintptr_t offset = uintptr_t(added) - uintptr_t(bytes);
    bool own = bytes && offset < used;
    grow(length);
    return append(length, own ? bytes + offset : added);
}

void MemoryBuffer::freeBlock() noexcept { free(bytes); }

void MemoryBuffer::wrap(size_t length, const void *viewed)
{
    if (length > 0xFFFFFFFF)
        throwOutOfMemory(length);
    MemoryBuffer old;
    old.swap(*this);
    bytes = static_cast<uint8_t *>(const_cast<void *>(viewed)); // nothing changes the bytes while `foreign` is set
    used = room = unsigned(length);
    foreign = true;
}

void MemoryBuffer::takeOver(size_t length, void *mallocBlock)
{
    wrap(length, mallocBlock);
    foreign = false;
}

void *MemoryBuffer::detach(unsigned *length)
{
    if (length)
        *length = used;
    MemoryBuffer copy;
    if (foreign) {
        copy.append(used, bytes);
        swap(copy);
    }
    void *block = nullptr;
    if (used) {
        block = realloc(bytes, used);
        if (!block)
            block = bytes; // if shrinking failed, the old block is unchanged
        bytes = nullptr;
    }
    MemoryBuffer old;
    old.swap(*this);
    return block;
}

MemoryBuffer &MemoryBuffer::read(const char *&text)
{
    const char *start = static_cast<const char *>(current());
    const void *end = remaining() ? memchr(start, 0, remaining()) : nullptr;
    if (!end)
        raiseShortData(size_t(remaining()) + 1, remaining());
    text = start;
    readPosition += unsigned(static_cast<const char *>(end) - start) + 1;
    return *this;
}

MemoryBuffer &MemoryBuffer::read(StringBuffer &out)
{
    const char *text;
    read(text);
    out.append(text);
    return *this;
}

void MemoryBuffer::setLength(size_t length)
{
    if (length > used) {
        size_t more = length - used;
        memset(reserve(more), 0, more);
        return;
    }
    used = unsigned(length);
    if (foreign)
        room = used;
    readPosition = std::min(readPosition, used);
}

void MemoryBuffer::clear()
{
    if (foreign) {
        MemoryBuffer old;
        old.swap(*this);
    }
    used = readPosition = 0;
}

void Variable2IDataVal::set(unsigned length, const void *data)
{
    void *copy = nullptr;
    if (length) {
        copy = malloc(length);
        if (!copy)
            throwOutOfMemory(length);
        memcpy(copy, data, length);
    }
    free(std::exchange(target, copy));
    targetLength = length;
}
