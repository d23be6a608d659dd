#pragma once

#include "platform/core/error.h"
#include "platform/core/text.h"
#include "platform/core/types.h"

#include <cstring>
#include <type_traits>

/// A growing array of bytes with a read position. Numbers are stored in host order and unaligned, because all nodes are
/// little-endian.
///
/// The content comes from datagrams, agents and clients. So every read is checked against the length. If there are too
/// few bytes, it throws errorBadData and does not move the read position.
class MemoryBuffer
{
public:
    MemoryBuffer() = default;
    MemoryBuffer(size_t length, const void *copied) { append(length, copied); }
    MemoryBuffer(MemoryBuffer &&other) noexcept { swap(other); }
    MemoryBuffer &operator=(MemoryBuffer &&other) noexcept
    {
        MemoryBuffer old;
        old.swap(*this);
        swap(other);
        return *this;
    }
    MemoryBuffer(const MemoryBuffer &) = delete;
    MemoryBuffer &operator=(const MemoryBuffer &) = delete;
    ~MemoryBuffer()
    {
        if (bytes && !foreign)
            freeBlock();
    }

    /// Makes this a read-only view of bytes that the caller keeps. Changing them is an assertion failure.
    void wrap(size_t length, const void *viewed);
    void takeOver(size_t length, void *mallocBlock);
    /// Returns the bytes as a malloc block of exactly their size, or null if there are none. The buffer is empty
    /// afterwards.
    [[nodiscard]] void *detach(unsigned *length = nullptr);

    template <class N>
    requires std::is_arithmetic_v<N> MemoryBuffer &append(N value)
    {
        memcpy(reserve(sizeof(N)), &value, sizeof(N));
        return *this;
    }
    /// Appends the text and its zero byte. Null counts as "".
    MemoryBuffer &append(const char *text)
    {
        return text ? append(strlen(text) + 1, static_cast<const void *>(text)) : append('\0');
    }
    MemoryBuffer &append(size_t length, const void *added)
    {
        if (length > size_t(room - used))
            return appendGrowing(length, added);
        if (length) {
            memmove(bytes + used, added, length);
            used += unsigned(length);
        }
        return *this;
    }
    MemoryBuffer &appendBigEndian(uint32_t value) { return append(__builtin_bswap32(value)); }
    /// Lengthens the buffer and returns the new space, which is valid until the buffer grows again.
    void *reserve(size_t length)
    {
        if (length > size_t(room - used))
            grow(length);
        void *place = bytes + used;
        used += unsigned(length);
        return place;
    }
    void ensureCapacity(size_t more)
    {
        if (more > size_t(room - used))
            grow(more);
    }
    /// Overwrites a placeholder that was written earlier.
    template <class N>
    requires std::is_trivially_copyable_v<N>
    void writeAt(unsigned position, N value)
    {
        REQUIRE(!foreign);
        REQUIRE(uint64_t(position) + sizeof(N) <= used);
        memcpy(bytes + position, &value, sizeof(N));
    }

    template <class N>
    requires std::is_arithmetic_v<N> MemoryBuffer &read(N &value)
    {
        value = peek<N>();
        readPosition += unsigned(sizeof(N));
        return *this;
    }
    template <class N>
    requires std::is_arithmetic_v<N> N peek()
    const
    {
        checkLeft(sizeof(N));
        if constexpr (std::is_same_v<N, bool>) {
            return bytes[readPosition] != 0;
        } else {
            N value;
            memcpy(&value, bytes + readPosition, sizeof(N));
            return value;
        }
    }
    /// Returns the text without copying it. Its zero byte is inside the buffer.
    MemoryBuffer &read(const char *&text);
    /// Appends to `out` a text that was stored with its zero byte.
    MemoryBuffer &read(StringBuffer &out);
    MemoryBuffer &read(size_t length, void *out)
    {
        const void *from = take(length);
        if (length)
            memcpy(out, from, length);
        return *this;
    }
    uint32_t readBigEndian()
    {
        uint32_t value;
        read(value);
        return __builtin_bswap32(value);
    }
    /// Returns the next `length` bytes without copying them.
    const void *take(size_t length)
    {
        checkLeft(length);
        const void *place = current();
        readPosition += unsigned(length);
        return place;
    }
    void skip(size_t length) { take(length); }
    unsigned remaining() const { return used - readPosition; }
    unsigned position() const { return readPosition; }
    void setPosition(size_t position)
    {
        if (position > used)
            raiseShortData(position, used);
        readPosition = unsigned(position);
    }
    const void *current() const { return bytes + readPosition; }

    unsigned length() const { return used; }
    /// If the buffer becomes longer, the new bytes are zeros.
    void setLength(size_t length);
    const uint8_t *toByteArray() const { return bytes; }
    /// Removes all bytes but keeps the storage.
    void clear();
    void swap(MemoryBuffer &other) noexcept
    {
        std::swap(bytes, other.bytes);
        std::swap(used, other.used);
        std::swap(room, other.room);
        std::swap(readPosition, other.readPosition);
        std::swap(foreign, other.foreign);
    }

private:
    void checkLeft(size_t wanted) const
    {
        if (__builtin_expect(wanted > remaining(), 0))
            raiseShortData(wanted, remaining());
    }
    [[noreturn]] static void raiseShortData(size_t wanted, unsigned left);
    void grow(size_t more);
    MemoryBuffer &appendGrowing(size_t length, const void *added);
    void freeBlock() noexcept;

    uint8_t *bytes = nullptr;
    unsigned used = 0;
    unsigned room = 0; // equals `used` while the bytes are foreign, so that every change of length calls grow()
    unsigned readPosition = 0;
    bool foreign = false;
};

/// Receives a value whose size is not known beforehand.
class IDataVal
{
public:
    virtual void set(unsigned length, const void *data) = 0;
    virtual unsigned length() const = 0;
    virtual const void *data() const = 0;

protected:
    ~IDataVal() = default;
};

/// Stores the value in two variables of the caller, as a malloc block that the caller owns. The variables must be 0 and
/// null at first.
class Variable2IDataVal : public IDataVal
{
public:
    Variable2IDataVal(unsigned *length, void **data) : targetLength(*length), target(*data)
    {
        targetLength = 0;
        target = nullptr;
    }
    void set(unsigned length, const void *data) override;
    unsigned length() const override { return targetLength; }
    const void *data() const override { return target; }

private:
    unsigned &targetLength;
    void *&target;
};

class ISimpleReadStream : public IInterface
{
public:
    /// Returns the number of bytes that were read, or 0 at the end.
    virtual size_t read(size_t length, void *data) = 0;
};
