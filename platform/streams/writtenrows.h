#pragma once

#include "platform/core/buffer.h"
#include "platform/runtime/rowbuilder.h"

/// Rows for a reader who looks at each of them once. They stand behind each other in one piece of memory: nobody counts
/// references, and they own no other rows. It is the builder of its next row.
class WrittenRows final : private ARowBuilder
{
public:
    bool isEmpty() const { return readTo == end; }
    unsigned countRows() const { return count; } // also those that were read
    void clear() { end = readTo = count = 0; }
    /// `write` puts a row into the builder, which has room for `initialSize` bytes, and returns its size. False: that
    /// was 0, there is no row.
    template <class Write> bool add(size32_t initialSize, Write write)
    {
        beginRow(initialSize);
        const size32_t size = write(static_cast<ARowBuilder &>(*this));
        if (!size)
            return false;
        if (size > known)
            rtlThrowFieldOverflow(size, known, "row");
        end += sizeof(Head) + roundUp(size);
        reinterpret_cast<Head *>(self)[-1].next = end;
        ++count;
        return true;
    }
    /// Null behind the last one.
    const byte *next()
    {
        if (readTo == end)
            return nullptr;
        const auto *head = reinterpret_cast<const Head *>(bytes.toByteArray() + readTo);
        readTo = head->next;
        return reinterpret_cast<const byte *>(head + 1);
    }

private:
    struct Head // before each row, which is aligned as in row memory
    {
        uint64_t next; // where the next head stands
    };
    static constexpr size32_t usualSize = 1024;
    static uint64_t roundUp(uint64_t size) { return (size + sizeof(Head) - 1) & ~(sizeof(Head) - 1); }

    byte *createSelf() override { return self; } // which is always there
    byte *ensureCapacity(size32_t required, const char *) override
    {
        if (required > known)
            beginRow(required);
        return self;
    }
    IEngineRowAllocator *queryAllocator() const override { return nullptr; }
    /// Also for a row that is there and has to grow.
    void beginRow(size32_t size)
    {
        const uint64_t start = end + sizeof(Head), wanted = start + roundUp(size);
        if (wanted > bytes.length())
            bytes.reserve(std::max<uint64_t>({wanted, 2 * uint64_t(bytes.length()), usualSize}) - bytes.length());
        self = const_cast<byte *>(bytes.toByteArray()) + start;
        known = size32_t(bytes.length() - start);
    }

    MemoryBuffer bytes; // all that it has room for
    uint64_t end = 0, readTo = 0;
    unsigned count = 0;
};
