/*
 * Merges sorted keys by keeping the smallest next row at the top of a binary heap. `rewind` opens
 * the files and compiles the filter, but the heap is built by the first move. A move first takes
 * the cursor of the returned row onward (`leaveRow`), then looks for the next row at the top that
 * meets the payload conditions (`arrive`). `where` records which of these steps is due. Heap
 * comparisons use copies of the keys in `keys`, so a walker has to go to a cursor's place only to
 * move it or to read from its row.
 */
#include "platform/core/hash.h"
#include "platform/core/runscope.h"
#include "platform/index/keymanager.h"
#include "platform/index/storedcursor.h"
#include <algorithm>

namespace keyfile {

constexpr size_t maxCursors = 65536;

// Merges the rows of several keys into one order.
//
// With a stepping offset, the rows of a key are in this order only while the bytes before the offset stay the same. So
// each value of these bytes that the filter allows is a sorted input with its own cursor. Without an offset, each key
// has one cursor. The cursors are in a heap, and each is at its next row. They are small, because all cursors of a key
// share one walker: it goes to the place of a cursor to move this cursor on.
class KeyMerger : public KeyManager
{
public:
    KeyMerger(const RtlRecord &record, size32_t stepOffset, const IContextLogger *logger, bool notBlind)
        : KeyManager(record, logger, notBlind), stepOffset(stepOffset)
    {
    }
    // The body runs while `sources` still exists, which `fileName` needs.
    ~KeyMerger() override { flushQuietly(fileName()); }

    bool hasKeys() const { return !sources.empty(); }
    // Does not open the file yet. Keys have to be added before `openFiles` has run, because it
    // returns at once when the first source has its file. The number of a source has to fit the 16
    // bits that cursors keep for it.
    void addKey(IKeyIndex *key)
    {
        OpenKey *opened = openKeyOf(key);
        REQUIRE(opened && !opened->isTopLevelKey() && sources.size() <= UINT16_MAX);
        sources.push_back(std::make_unique<Source>(opened, keyFilter, stats));
    }
    // The statistics are flushed first, because their file name comes from the sources that are
    // dropped below. With a null key the merger stays empty, and `openFiles` refuses to run until
    // another key is given.
    void useKey(IKeyIndex *key) override
    {
        flush(fileName());
        leaveFile();
        heap.clear();
        cursors.clear();
        keys.clear();
        match.row = nullptr;
        where = Where::nowhere;
        sources.clear();
        if (key)
            addKey(key);
    }

    // A resumed search keeps its cursors, for example those that `restoreCursor` has just made. If
    // there are none to keep, it starts from the beginning like any other.
    void rewind(bool resumed) override
    {
        prepare();
        if (!resumed || where == Where::nowhere)
            where = Where::before;
    }
    bool nextMatch() override
    {
        leaveRow();
        return arrive();
    }
    // Moves on to the first row whose bytes from the stepping offset are at least `value`. The row
    // that was returned last is left in any case, even if it meets this already.
    bool skipTo(size32_t offset, size32_t length, const void *value) override
    {
        REQUIRE(offset == stepOffset && uint64_t(offset) + length <= keySize);
        leaveRow();
        std::vector<byte> wanted(offset + length);
        std::copy_n(static_cast<const byte *>(value), length, &wanted[offset]);
        // The bytes before the offset differ between cursors, so they are copied from each cursor
        // that is moved. With offset 4 and length 2, `wanted` is 4 bytes of the cursor's own key
        // and 2 of the value. Once the top is not below the value, no other cursor is.
        while (!heap.empty() && memcmp(keyOf(heap[0]) + offset, value, length) < 0) {
            std::copy_n(keyOf(heap[0]), offset, wanted.data());
            moveTop([&](KeyWalker &walker) { return walker.nextFrom(wanted.data(), size32_t(wanted.size())); });
        }
        return arrive();
    }

    bool isOrderedFrom(size32_t offset) override { return offset == stepOffset; }

    const byte *queryRow() const override { return currentMatch().row; }
    const byte *queryKey() override
    {
        REQUIRE(where == Where::onRow);
        return keyOf(heap[0]);
    }
    size32_t queryRowSize() const override { return currentMatch().size; }
    // Does not look into the row, because a translator may have stored the position differently.
    uint64_t queryFilePosition() const override
    {
        // The cast is needed because the shared walker may have to go back to this cursor's place.
        // After `save` has moved the cursor on, the position noted there is the answer.
        return where == Where::onRow ? const_cast<KeyMerger *>(this)->readPosition() : savedPosition;
    }
    unsigned selectedPartition() override { return 0; }

    // Counting moves the walkers, so the cursors are given up and the next read needs a `rewind`.
    // The limit is for the sum: with limit 10 and 7 matches in the first key, the second key is
    // counted with limit 3.
    uint64_t countMatches(uint64_t limit) override
    {
        prepare();
        where = Where::nowhere;
        uint64_t total = 0;
        for (const auto &source : sources) {
            source->cursor = none;
            if (total <= limit)
                total += countFrom(source->walker, *source->file, nullptr, 0, limit - total);
        }
        flush(fileName());
        return total;
    }
    // A walker of its own does the counting, so the places of the merger's cursors do not change.
    uint64_t countGroup(unsigned numFields) override
    {
        const std::vector<byte> group = currentGroup(numFields);
        KeyWalker counter(keyFilter, stats);
        uint64_t total = 0;
        for (const auto &source : sources) {
            counter.attach(source->file);
            total += countFrom(counter, *source->file, group.data(), size32_t(group.size()), UINT64_MAX);
        }
        return total;
    }
    bool nextGroup(unsigned numFields) override
    {
        REQUIRE(!stepOffset); // otherwise the rows of a group are not together
        std::vector<byte> group = currentGroup(numFields);
        where = Where::between;
        // The group's bytes become the next higher value, and every cursor below it is moved
        // there. This also passes the row that was returned, so `leaveRow` is not called. If there
        // is no higher value, no group can follow.
        if (!increment(group.data(), size32_t(group.size())))
            heap.clear();
        while (!heap.empty() && memcmp(keyOf(heap[0]), group.data(), group.size()) < 0)
            moveTop([&](KeyWalker &walker) { return walker.nextFrom(group.data(), size32_t(group.size())); });
        return arrive();
    }

    unsigned numCursors() const override { return unsigned(heap.size()); }
    void saveCursor(MemoryBuffer &out) const override { const_cast<KeyMerger *>(this)->save(out); }
    void restoreCursor(MemoryBuffer &in) override;

    const byte *fetchBlob(uint64_t id, size32_t &size, const IContextLogger *blobLogger) override
    {
        // `matchSource` still names the key of the returned row after `save` has moved its cursor
        // on, so the blobs of that row stay readable.
        return fetchBlobFrom(id ? sources[matchSource]->file : nullptr, id, size, blobLogger);
    }

private:
    static constexpr uint32_t none = UINT32_MAX;

    struct Source
    {
        Source(OpenKey *key, const KeyFilter &filter, IndexStats &stats) : key(key), walker(filter, stats) {}
        Linked<OpenKey> key;
        KeyFile *file = nullptr;
        KeyWalker walker;
        uint32_t cursor = none; // the cursor at whose place the walker is
    };
    // `place` brings the walker back within this process. `leaf` and `row` describe the same row
    // for another process, and `row` also decides between equal keys of one source.
    struct Cursor
    {
        KeyReader::Place place;
        uint32_t leaf;
        uint64_t row;
        uint16_t source;
    };
    enum class Where
    {
        // no cursors to read from; `rewind` has to come first
        nowhere,
        before,  // the heap has to be made first
        between, // the top of the heap comes next
        onRow    // the top of the heap was returned
    };

    const char *fileName() const { return sources.empty() ? "" : sources[0]->key->queryFileName(); }
    void openFiles();
    void prepare()
    {
        openFiles();
        compileFilter(*sources[0]->file);
    }
    // The pointer is valid until `addCursor` makes `keys` larger, and the bytes change when the
    // cursor moves.
    const byte *keyOf(uint32_t cursor) const { return &keys[size_t(cursor) * keySize]; }

    void start();
    void addCursor(uint16_t source);
    void store(uint32_t cursor);
    KeyWalker &walkTo(uint32_t cursor);
    template <class F> void moveTop(F move);
    bool isBefore(uint32_t left, uint32_t right);
    void siftDown(size_t at);
    void leaveRow();
    bool arrive();
    uint64_t identifyFiles() const;
    void save(MemoryBuffer &out);

    const Match &currentMatch() const
    {
        if (!match.row)
            const_cast<KeyMerger *>(this)->makeMatch();
        return match;
    }
    void makeMatch()
    {
        // `arrive` may have accepted the row without moving the walker, so the walker has to go to
        // the cursor here.
        REQUIRE(where == Where::onRow);
        makeRow(walkTo(heap[0]).reader, *sources[matchSource]->file, match);
    }
    uint64_t readPosition()
    {
        const uint64_t position = walkTo(heap[0]).reader.filePosition();
        sources[matchSource]->file->checkWhole();
        return position;
    }
    std::vector<byte> currentGroup(unsigned numFields) const
    {
        REQUIRE(where == Where::onRow);
        const byte *key = keyOf(heap[0]);
        return {key, key + leadingBytes(numFields, *sources[0]->file)};
    }

    const size32_t stepOffset;
    size32_t keySize = 0;
    std::vector<std::unique_ptr<Source>> sources;
    std::vector<Cursor> cursors;
    // `leading` is working memory for `start` and `moveTop`
    std::vector<byte> keys, leading; // `keys`: the key of each cursor's row
    std::vector<uint32_t> heap;
    Where where = Where::nowhere;
    uint16_t matchSource = 0;
    Match match;
    uint64_t savedPosition = 0; // of the last row that was returned, after its cursor has moved on
};

void KeyMerger::openFiles()
{
    REQUIRE(!sources.empty());
    if (sources[0]->file)
        return;
    keySize = sources[0]->key->keyedSize();
    leading.resize(keySize);
    REQUIRE(stepOffset <= keySize);
    for (const auto &source : sources) {
        KeyFile &file = source->key->file();
        if (file.tail.keyedSize != keySize)
            file.throwInvalid("its keys have a different size");
        source->walker.attach(&file);
    }
    // Set only after all files have passed, because the first source's `file` tells the next call
    // that nothing is left to do. If one file is refused, the next call checks them all again.
    for (const auto &source : sources)
        source->file = &source->key->file();
}

// ---- Cursors -------------------------------------------------------------------------------------------------------

void KeyMerger::start()
{
    // With an offset, the walker jumps from one leading value to the next: after a row that begins
    // with 00 05, it looks for the first allowed row from 00 06 on, and that row gets the next
    // cursor.
    cursors.clear();
    keys.clear();
    heap.clear();
    for (uint16_t i = 0; i < sources.size(); i++) {
        KeyWalker &walker = sources[i]->walker;
        bool found = walker.first();
        while (found) {
            addCursor(i);
            if (!stepOffset)
                break;
            std::copy_n(keyOf(uint32_t(cursors.size() - 1)), stepOffset, leading.data());
            found = increment(leading.data(), stepOffset) && walker.nextFrom(leading.data(), stepOffset);
        }
        // The walker has run past the last cursor's place, though `store` noted that cursor as its
        // current one. Without this, `walkTo` would not go back.
        if (!found)
            sources[i]->cursor = none;
    }
    for (size_t i = heap.size() / 2; i--;)
        siftDown(i);
}

// Adds a cursor at the place of the key's walker.
void KeyMerger::addCursor(uint16_t source)
{
    const uint32_t cursor = uint32_t(cursors.size());
    if (cursor == maxCursors)
        throwErrorf(errorSteppingOrder, "Too many leading key values to read %s in stepping order", fileName());
    cursors.push_back({{}, 0, 0, source});
    keys.resize(keys.size() + keySize);
    heap.push_back(cursor);
    store(cursor);
}

// The source's walker has to be at the row that the cursor is to have.
void KeyMerger::store(uint32_t cursor)
{
    Cursor &c = cursors[cursor];
    Source &source = *sources[c.source];
    const KeyReader &reader = source.walker.reader;
    source.cursor = cursor;
    c.place = reader.place();
    c.leaf = reader.leafNumber();
    c.row = reader.rowNumber();
    reader.getKey(&keys[size_t(cursor) * keySize]);
}

KeyWalker &KeyMerger::walkTo(uint32_t cursor)
{
    const Cursor &c = cursors[cursor];
    Source &source = *sources[c.source];
    if (source.cursor != cursor)
        source.walker.goTo(c.place);
    source.cursor = cursor;
    return source.walker;
}

// Moves the first cursor of the heap. A cursor ends when the bytes before the stepping offset change, because another
// cursor has the rows that follow.
template <class F> void KeyMerger::moveTop(F move)
{
    checkStep();
    const uint32_t top = heap[0];
    KeyWalker &walker = walkTo(top);
    bool found = move(walker);
    if (found && stepOffset) {
        walker.reader.getKey(leading.data());
        // `keyOf(top)` is still the key of the row that is left, because `store` comes later.
        found = memcmp(leading.data(), keyOf(top), stepOffset) == 0;
    }
    if (found) {
        store(top);
    } else {
        // The walker is now at a row of another cursor or at the end, so it is at no cursor's
        // place.
        sources[cursors[top].source]->cursor = none;
        heap[0] = heap.back();
        heap.pop_back();
    }
    siftDown(0);
}

// Equal keys are ordered by source and then by row number. No two cursors tie, so the order does
// not depend on how the heap was built and is the same after a restore.
bool KeyMerger::isBefore(uint32_t left, uint32_t right)
{
    stats.mergeCompares++;
    if (int order = memcmp(keyOf(left) + stepOffset, keyOf(right) + stepOffset, keySize - stepOffset))
        return order < 0;
    const Cursor &l = cursors[left], &r = cursors[right];
    return l.source != r.source ? l.source < r.source : l.row < r.row;
}

// Expects that both subtrees below `at` are heaps already. An empty heap is fine.
void KeyMerger::siftDown(size_t at)
{
    for (;;) {
        size_t child = 2 * at + 1;
        if (child >= heap.size())
            return;
        if (child + 1 < heap.size() && isBefore(heap[child + 1], heap[child]))
            child++;
        if (!isBefore(heap[child], heap[at]))
            return;
        std::swap(heap[child], heap[at]);
        at = child;
    }
}

// ---- Moving --------------------------------------------------------------------------------------------------------

void KeyMerger::leaveRow()
{
    // After `start`, the top has not been returned yet, so it must not be moved. The same is true
    // of `between`.
    if (where == Where::nowhere)
        throwUnexpected("read of an index before rewind");
    if (where == Where::before)
        start();
    if (where == Where::onRow)
        moveTop([](KeyWalker &walker) { return walker.next(); });
    where = Where::between;
}

bool KeyMerger::arrive()
{
    while (!heap.empty()) {
        const uint32_t top = heap[0];
        matchSource = cursors[top].source;
        // Without conditions on the payload, `accepts` does not touch the reader, so the walker
        // need not go to the cursor.
        KeyReader &reader = filtersPayload() ? walkTo(top).reader : sources[matchSource]->walker.reader;
        if (accepts(reader, *sources[matchSource]->file, match)) {
            stats.merges++;
            where = Where::onRow;
            return true;
        }
        moveTop([](KeyWalker &walker) { return walker.next(); });
    }
    // An end is a result like a row, so the files are checked before it is reported. `where` stays
    // `between` and the heap is empty, so further calls return false again.
    for (const auto &source : sources)
        source->file->checkWhole();
    match.row = nullptr;
    flush(fileName());
    return false;
}

// ---- Cursors for another process -----------------------------------------------------------------------------------

uint64_t KeyMerger::identifyFiles() const
{
    // The builds are hashed in the order of the sources, because stored places name a key by its
    // number.
    std::vector<uint64_t> builds;
    for (const auto &source : sources)
        builds.push_back(source->file->tail.head.build);
    return hashBytes64(builds.size() * sizeof(builds[0]), builds.data(), 0);
}

// The cursor of the last returned row moves on, but the row has to stay readable.
void KeyMerger::save(MemoryBuffer &out)
{
    // The row and its position have to be read before `leaveRow` moves the walker away.
    if (where == Where::onRow) {
        currentMatch();
        savedPosition = readPosition();
    }
    leaveRow();
    std::vector<StoredPlace> places;
    // These are places of rows that are still to come. Cursors that have ended are not in the heap
    // and so are not stored.
    for (uint32_t cursor : heap)
        places.push_back({cursors[cursor].source, cursors[cursor].row, cursors[cursor].leaf});
    writeCursors(out, identifyFiles(), places);
    flush(fileName());
}

void KeyMerger::restoreCursor(MemoryBuffer &in)
{
    openFiles();
    cursors.clear();
    keys.clear();
    heap.clear();
    match.row = nullptr;
    for (const StoredPlace &place : readCursors(in, identifyFiles(), fileName())) {
        if (place.key >= sources.size())
            throwForeignCursor(fileName());
        KeyReader &reader = sources[place.key]->walker.reader;
        // A stored cursor was in the heap and so had a row. A place at the end of the file cannot
        // come from `save`.
        if (!reader.goTo(place.leaf, place.row) || reader.atEnd())
            throwForeignCursor(fileName());
        addCursor(place.key);
    }
    for (const auto &source : sources)
        source->cursor = none; // so that `walkTo` goes to the cursor's place again, and forgets the stretch
    // The heap is built anew, so the order of the stored places does not matter. As `where`
    // becomes `between`, the next move returns the top itself instead of passing it.
    for (size_t i = heap.size() / 2; i--;)
        siftDown(i);
    where = Where::between;
}

} // namespace keyfile

// Null entries of the set are skipped, but at least one key has to remain.
IKeyManager *createKeyMerger(const RtlRecord &record, IKeyIndexSet *keys, unsigned stepOffset,
                             const IContextLogger *logger, bool, bool notBlind)
{
    Owned<keyfile::KeyMerger> merger(new keyfile::KeyMerger(record, stepOffset, logger, notBlind));
    for (unsigned i = 0; i < keys->count(); i++)
        if (IKeyIndex *key = keys->queryKey(i))
            merger->addKey(key);
    REQUIRE(merger->hasKeys());
    return merger.detach();
}

// The key may be null here; `useKey` can give one later.
IKeyManager *createSingleKeyMerger(const RtlRecord &record, IKeyIndex *key, unsigned stepOffset,
                                   const IContextLogger *logger, bool, bool notBlind)
{
    Owned<keyfile::KeyMerger> merger(new keyfile::KeyMerger(record, stepOffset, logger, notBlind));
    if (key)
        merger->addKey(key);
    return merger.detach();
}
