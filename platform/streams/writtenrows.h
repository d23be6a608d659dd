#pragma once

#include "platform/core/buffer.h"
#include "platform/runtime/firstrow.h"
#include "platform/runtime/rowbuilder.h"

#include <algorithm>
#include <utility>

/// Holds rows for a reader that looks at each of them once. The rows are stored one after another in one piece of
/// memory. They have no reference counts and own no other rows. The object is also the builder of its next row.
///
/// Helpers get such rows and must not keep a pointer to one. A debug build overwrites rows that are no longer valid, so
/// that a mistake shows. Linking such a row is an error in every build.
class WrittenRows final : private ARowBuilder
{
public:
    bool isEmpty() const { return readTo == end; }
    unsigned countRows() const { return count; } // includes rows that were read
    uint64_t countBytes() const { return end; }  // the size of these rows
    void clear()
    {
        forget(0, end);
        end = readTo = count = 0;
    }
    /// Adds a row. `write` puts the row into the builder, which has room for `initialSize` bytes, and returns its size.
    /// Returns false if the size was 0: then there is no row. If the format is given, it is compared with that of the
    /// first row.
    template <class Write> bool add(size32_t initialSize, Write write, IOutputMetaData *format = nullptr)
    {
        beginRow(initialSize);
        const size32_t room = known;
        const bool isFirst = !count && format;
        const RtlFirstRowScope scope(isFirst ? this : nullptr, format);
        if (isFirst)
            known = 0; // a row writer then has to ask for room, which is when it compares the formats
        const size32_t size = write(static_cast<ARowBuilder &>(*this));
        known = std::max(known, room);
        if (!size)
            return false;
        if (size > known)
            rtlThrowFieldOverflow(size, known, "row");
        end += sizeof(Head) + roundUp(size);
        reinterpret_cast<Head *>(self)[-1].next = end;
        ++count;
        return true;
    }
    /// Returns the next row, or null after the last one.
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
    /// Removes the rows that `accept` does not want. If `accept` throws, that row and all rows after it are removed,
    /// too.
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
    struct Head // precedes each row, which is aligned as in row memory
    {
        uint64_t next; // the offset of the next head
    };
    static constexpr size32_t usualSize = 1024;

    Head &headAt(uint64_t place) { return *reinterpret_cast<Head *>(start() + place); }
    byte *start() { return const_cast<byte *>(bytes.toByteArray()); }
    /// Overwrites rows that nobody may look at any more, and their heads, in a debug build.
    void forget([[maybe_unused]] uint64_t from, [[maybe_unused]] uint64_t to)
    {
#ifdef QUIRN_DEBUG
        std::fill(start() + from, start() + to, byte(0xDE)); // the same byte as in freed rows that are checked
#endif
    }
    static uint64_t roundUp(uint64_t size) { return (size + sizeof(Head) - 1) & ~(sizeof(Head) - 1); }

    byte *createSelf() override { return self; } // the row is always there
    byte *ensureCapacity(size32_t required, const char *) override
    {
        if (required > known)
            beginRow(required);
        return self;
    }
    IEngineRowAllocator *queryAllocator() const override { return nullptr; }
    /// Also makes room for an existing row that has to grow.
    void beginRow(size32_t size)
    {
        const uint64_t place = end + sizeof(Head), wanted = place + roundUp(size);
        if (wanted > bytes.length())
            bytes.reserve(std::max<uint64_t>({wanted, 2 * uint64_t(bytes.length()), usualSize}) - bytes.length());
        self = start() + place;
        known = size32_t(bytes.length() - place);
    }

    MemoryBuffer bytes; // its length is all the room that it has
    uint64_t end = 0, readTo = 0;
    unsigned count = 0;
};
