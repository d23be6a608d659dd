/*
 * Keeps sets of rows in memory, each under a number that is its position in a deque. The store
 * takes over the caller's reference to a row set and releases it in its destructor, while readers
 * and queries borrow from it. Entries are added under the lock. A lookup holds the lock just long
 * enough to find an entry, which is then read without it. Serialising uses the same lookup and
 * writes the rows of one entry to a new buffer.
 */
#include "kzn/kzncontext/resultstore.h"

#include "platform/core/buffer.h"
#include "platform/core/containers.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/allocator.h"
#include "platform/runtime/meta.h"
#include "platform/runtime/serialize.h"
#include "platform/threads/lock.h"

#include <deque>

namespace {
struct StoredResult
{
    // Counts the entries of the array, including the null ones that end groups.
    size32_t count;
    const byte **rows;
    Linked<IOutputMetaData> meta;
};

/// Reads the rows of the store, which it borrows.
class DeserializedDataReader : public CInterfaceOf<IWorkUnitRowReader>
{
public:
    explicit DeserializedDataReader(const StoredResult &result) : data(result.rows), count(result.count) {}

    const void *nextRow() override
    {
        if (idx == count)
            return nullptr;
        const byte *row = data[idx++];
        // A null entry ends a group. It has no reference to count, but the position has already
        // moved past it.
        if (row)
            quirnmem::linkRow(row);
        return row;
    }
    void getResultRowset(size32_t &resultCount, const byte **&rowset) override
    {
        resultCount = count;
        rowset = rtlLinkRowset(data);
    }

private:
    const byte **const data;
    const size32_t count;
    size32_t idx = 0;
};

class CDeserializedResultStore : public CInterfaceOf<IDeserializedResultStore>
{
public:
    ~CDeserializedResultStore() override
    {
        for (const StoredResult &result : results)
            if (result.rows)
                rtlReleaseRowset(result.count, result.rows);
    }

    int addResult(size32_t count, const byte **takenRowset, IOutputMetaData *meta) override
    {
        LockScope block(lock);
        results.push_back({count, takenRowset, Linked<IOutputMetaData>(meta)}); // if this throws, nothing is taken over
        // Still under the lock, so the last position is that of this entry: the first result gets
        // 0, the second 1.
        return int(results.size()) - 1;
    }
    void queryResult(int id, size32_t &count, const byte **&rowset) const override
    {
        const StoredResult &result = find(id);
        count = result.count;
        rowset = result.rows;
    }
    IWorkUnitRowReader *createDeserializedReader(int id) const override { return new DeserializedDataReader(find(id)); }
    IOutputMetaData *queryMeta(int id) const override { return find(id).meta.get(); }
    void serialize(unsigned &len, void *&data, int id, ICodeContext *ctx) const override;

private:
    const StoredResult &find(int id) const
    {
        // Adding an entry changes the deque's own bookkeeping, so even a lookup needs the lock.
        // The returned reference stays valid afterwards, because adding at the end of a deque does
        // not move its elements.
        LockScope block(lock);
        REQUIRE_ITEM(id >= 0 && size_t(id) < results.size());
        return results[id];
    }

    mutable BriefMutex lock;
    /// An entry never moves or changes, so it can be read without the lock.
    std::deque<StoredResult> results GUARDED_BY(lock);
};

/// Grouped rows are separated by a byte, which is 1 if a group ends there. (Raw blocks have this byte after each row.)
void CDeserializedResultStore::serialize(unsigned &len, void *&data, int id, ICodeContext *ctx) const
{
    const StoredResult &result = find(id);
    const bool grouped = result.meta->isGrouped();
    Owned<IOutputRowSerializer> serializer(result.meta->createDiskSerializer(ctx, 0));
    MemoryBuffer out;
    CVundDemoRowSerializer target(out);
    for (size32_t i = 0; i < result.count; i++) {
        const byte *row = result.rows[i];
        if (grouped && i)
            out.append(byte(row ? 0 : 1));
        if (row)
            serializer->serialize(target, row);
    }
    data = out.detach(&len);
}
} // namespace

IDeserializedResultStore *createDeserializedResultStore() { return new CDeserializedResultStore; }
