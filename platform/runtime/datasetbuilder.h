#pragma once

// Builders of row sets, dictionaries and parent extracts.

#include "platform/core/sort.h"
#include "platform/runtime/allocator.h"
#include "platform/runtime/basics.h"
#include <vector>

class rtlRowBuilder // growable bytes, used for parent extracts, which extractValue of child helpers reads
{
public:
    void clear() { data.clear(); }
    size32_t size() const { return data.size(); }
    const byte *bytes() const { return data.empty() ? nullptr : data.data(); } // null if it is empty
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
    // The allocator is borrowed; the row set is allocated from it. Rows beyond the limit are released.
    explicit RtlLinkedDatasetBuilder(IEngineRowAllocator *, int limit = -1);
    ~RtlLinkedDatasetBuilder() { clear(); }
    RtlLinkedDatasetBuilder(const RtlLinkedDatasetBuilder &) = delete;
    RtlLinkedDatasetBuilder &operator=(const RtlLinkedDatasetBuilder &) = delete;

    void append(const void *row);                       // takes ownership of the reference; null ends a group
    void appendRows(size32_t count, const byte **rows); // adds a reference to each row
    size32_t count() const { return used; }
    const byte **queryRows() const { return rows; }
    const byte **linkRows(); // returns the set with a reference more; release it with rtlReleaseRowset(count)
    void clear();

private:
    void makeRoom(size32_t more);

    IEngineRowAllocator *allocator;
    size32_t limit;
    const byte **rows = nullptr;
    size32_t used = 0, room = 0;
};

struct IHVundHashLookupInfo // compares and hashes the key fields
{
    virtual IHash *queryKeyHash() RTL_NEEDED virtual ICompare *queryKeyCompare() RTL_NEEDED
};

// A hash table of rows. At most 3/4 of its slots are in use, and free ones are null. A row is searched from slot `hash
// % slots` on.
class RtlLinkedDictionaryBuilder
{
public:
    RtlLinkedDictionaryBuilder(IEngineRowAllocator *, IHVundHashLookupInfo *);
    ~RtlLinkedDictionaryBuilder();
    RtlLinkedDictionaryBuilder(const RtlLinkedDictionaryBuilder &) = delete;
    RtlLinkedDictionaryBuilder &operator=(const RtlLinkedDictionaryBuilder &) = delete;

    void appendOwn(const void *row); // takes ownership of the row; if the key exists already, the row is released
    size32_t count() const { return slots; } // the number of SLOTS, not of rows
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
                                const void *keyRow); // borrowed; null if there is no such row
