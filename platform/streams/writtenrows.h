#pragma once

#include "platform/core/buffer.h"
#include "platform/runtime/rowbuilder.h"

#include <algorithm>
#include <utility>

/// Rows for a reader who looks at each of them once. They stand behind each other in one piece of memory: nobody counts
/// references, and they own no other rows. It is the builder of its next row.
///
/// Helpers are given such rows, and may not keep a pointer to one. That shows in a debug build, which overwrites what
/// is done with; and who links one gets an error in every build.
class WrittenRows final : private ARowBuilder
{
public:
    bool isEmpty() const { return readTo == end; }
    unsigned countRows() const { return count; } // also those that were read
    uint64_t countBytes() const { return end; }  // of these
    void clear()
    {
        forget(0, end);
        end = readTo = count = 0;
    }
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
        forget(0, readTo);
        if (readTo == end)
            return nullptr;
        const Head &head = headAt(readTo);
        readTo = head.next;
        return reinterpret_cast<const byte *>(&head + 1);
    }
    template <class Look> void forEach(Look look)
    {
        for (uint64_t place = readTo; place != end; place = headAt(place).next)
            look(&headAt(place) + 1);
    }
    /// Leaves out the rows that `accept` does not want. When it throws, that one and those behind it are gone, too.
    template <class Accept> void keepOnly(Accept accept)
    {
        uint64_t place = std::exchange(readTo, end), *toNext = &readTo;
        count = 0;
        while (place != end) {
            Head &head = headAt(place);
            const uint64_t next = std::exchange(head.next, end);
            if (accept(&head + 1)) {
                *toNext = place;
                toNext = &head.next;
                ++count;
            } else {
                forget(place, next);
            }
            place = next;
        }
    }

private:
    struct Head // before each row, which is aligned as in row memory
    {
        uint64_t next; // where the next head stands
    };
    static constexpr size32_t usualSize = 1024;

    Head &headAt(uint64_t place) { return *reinterpret_cast<Head *>(start() + place); }
    byte *start() { return const_cast<byte *>(bytes.toByteArray()); }
    /// Of rows that nobody may look at any more, with their heads.
    void forget([[maybe_unused]] uint64_t from, [[maybe_unused]] uint64_t to)
    {
#ifdef QUIRN_DEBUG
        std::fill(start() + from, start() + to, byte(0xDE)); // as freed rows that are checked
#endif
    }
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
        const uint64_t place = end + sizeof(Head), wanted = place + roundUp(size);
        if (wanted > bytes.length())
            bytes.reserve(std::max<uint64_t>({wanted, 2 * uint64_t(bytes.length()), usualSize}) - bytes.length());
        self = start() + place;
        known = size32_t(bytes.length() - place);
    }

    MemoryBuffer bytes; // all that it has room for
    uint64_t end = 0, readTo = 0;
    unsigned count = 0;
};
