#pragma once

// Builders of row sets, dictionaries and parent extracts.

#include "platform/core/sort.h"
#include "platform/runtime/allocator.h"
#include "platform/runtime/basics.h"
#include <vector>

class rtlRowBuilder // growable bytes: parent extracts, read by the child's extractValue
{
public:
    void clear() { data.clear(); }
    size32_t size() const { return data.size(); }
    const byte *bytes() const { return data.empty() ? nullptr : data.data(); } // null when empty
    void append(size32_t length, const void *bytes)
    {
        const byte *from = static_cast<const byte *>(bytes);
        data.insert(data.end(), from, from + length);
    }
    template <class T> void appendValue(T v) { append(sizeof v, &v); }

private:
    std::vector<byte> data;
};

class RtlLinkedDatasetBuilder
{
public:
    // The allocator gives the set its memory and is borrowed. Rows beyond a limit are released.
    explicit RtlLinkedDatasetBuilder(IEngineRowAllocator *, int limit = -1);
    ~RtlLinkedDatasetBuilder() { clear(); }
    RtlLinkedDatasetBuilder(const RtlLinkedDatasetBuilder &) = delete;
    RtlLinkedDatasetBuilder &operator=(const RtlLinkedDatasetBuilder &) = delete;

    void append(const void *row);                       // takes the reference over; null = end of a group
    void appendRows(size32_t count, const byte **rows); // links each
    size32_t count() const { return used; }
    const byte **queryRows() const { return rows; }
    const byte **linkRows(); // the set with one more reference, for rtlReleaseRowset(count)
    void clear();

private:
    void makeRoom(size32_t more);

    IEngineRowAllocator *allocator;
    size32_t limit;
    const byte **rows = nullptr;
    size32_t used = 0, room = 0;
};

struct IHVundHashLookupInfo // over the key fields
{
    virtual IHash *queryKeyHash() RTL_NEEDED virtual ICompare *queryKeyCompare() RTL_NEEDED
};

// A table of rows, at most 3/4 full, probed linearly from `hash % slots`; free slots are null.
class RtlLinkedDictionaryBuilder
{
public:
    RtlLinkedDictionaryBuilder(IEngineRowAllocator *, IHVundHashLookupInfo *);
    ~RtlLinkedDictionaryBuilder();
    RtlLinkedDictionaryBuilder(const RtlLinkedDictionaryBuilder &) = delete;
    RtlLinkedDictionaryBuilder &operator=(const RtlLinkedDictionaryBuilder &) = delete;

    void appendOwn(const void *row);         // takes over; a second row of an equal key is released
    size32_t count() const { return slots; } // TABLE SIZE in slots
    const byte **queryRows() const { return table; }
    const byte **linkRows();

private:
    void resize(size32_t newSlots);

    IEngineRowAllocator *allocator;
    IHash *hash;
    ICompare *compare;
    const byte **table = nullptr;
    size32_t slots = 0, used = 0;
};
const byte *rtlFindInDictionary(IHVundHashLookupInfo &, size32_t slots, const byte **table,
                                const void *keyRow); // borrowed or null
