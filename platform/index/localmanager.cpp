/*
 * Searches one index for the rows that the filter allows. For a file, a KeyWalker moves over the
 * rows with allowed keys, and arrive picks those that match altogether; for a top-level key
 * without partitions, the matches are entries of its ranges instead. The state in where connects
 * the calls: rewind opens the key and compiles the filter, aim may start the first lookup early,
 * and nextMatch or skipTo go on from where the last call ended. The row itself is made only when
 * somebody asks for it.
 */
#include "platform/core/runscope.h"
#include "platform/index/keybuilder.h"
#include "platform/index/keymanager.h"
#include "platform/index/keysieve.h"
#include "platform/index/storedcursor.h"

namespace keyfile {

// Reads a single index file, or the entries of a top-level key.
class LocalKeyManager final : public KeyManager
{
public:
    LocalKeyManager(const RtlRecord &record, IKeyIndex *newKey, const IContextLogger *logger, bool notBlind)
        : KeyManager(record, logger, notBlind), rows(keyFilter, stats)
    {
        takeKey(newKey);
    }
    ~LocalKeyManager() override
    {
        if (key) // without a key, useKey has flushed the counts
            flushQuietly(fileName());
    }

    void useKey(IKeyIndex *newKey) override
    {
        // The counts belong to the old file, so they have to be flushed before its name is gone.
        // If they are noted together, they run on into the next key.
        if (key && (!newKey || !notesTogether()))
            flush(fileName());
        if (!newKey)
            sieve.clear();
        takeKey(newKey);
    }

    unsigned findNextKey(IKeyIndexSet &keys, unsigned from) override
    {
        const bool isOneLookup = compiled && keyFilter.isOneStretch() && !keyFilter.isWildAtFirst();
        // If this key has matches, the next one probably has some, too, and has to be read anyway.
        const bool isWorthALook = matches == matchesBefore || sieve.knows(from);
        // If the sieve is not asked, the result is from itself, so no key is passed over.
        return isOneLookup && isWorthALook && notesTogether() ? sieve.findNext(keys, from, keyFilter, stats) : from;
    }
    void clearFilter() override
    {
        KeyManager::clearFilter();
        sieve.clear();
    }

    void rewind(bool resumed) override
    {
        // Has to come first: it opens the key, and only then is it known whether there are ranges.
        prepare();
        matchesBefore = matches;
        orderedOffset = 0;
        isOneOfMany = false;
        // A restored cursor has already set the place, and resuming must keep it. If there is
        // none, the search begins at the front.
        if (!resumed || where == Where::nowhere)
            where = Where::before;
        if (where == Where::before && !ranges)
            rows.prepare();
    }
    void aim() override
    {
        REQUIRE(where == Where::before);
        isOneOfMany = true;
        // If the walker finds that nothing can match, the state stays as it is, and nextMatch ends
        // the search.
        if (!ranges && rows.aim())
            where = Where::aimed;
    }
    bool nextMatch() override
    {
        checkStep();
        switch (where) {
        case Where::before:
            return ranges ? arriveAtPart(0) : arrive(rows.aim() && rows.land());
        case Where::aimed:
            return arrive(rows.land());
        case Where::unread:
            // The reader's row has not been returned yet and may itself be a match, so the walker
            // must not step over it first.
            return arrive(rows.settle());
        case Where::onRow:
            return ranges ? arriveAtPart(part + 1) : arrive(rows.next());
        case Where::end:
            return false;
        case Where::nowhere:
            break;
        }
        throwUnexpected("read of an index before rewind");
    }
    KeyRows readRows(unsigned most) override
    {
        if (most == 1)
            rows.reader.expectMore(false);
        KeyRows read;
        // Several rows at once are tried only where more can follow. If that yields nothing, the
        // current match is returned alone.
        if (most > 1 && !rows.isAtLast() && !ranges)
            read = readSeveral(most);
        if (!read.count) {
            const byte *row = queryRow();
            return {row, 1, match.size, endsHere()};
        }
        // The walker is now at the last of these rows. The match has to follow it, so that queries
        // refer to this row and nextMatch goes on after it.
        match.row = read[read.count - 1];
        match.size = read.sizeOf(read.count - 1);
        read.areLast = endsHere();
        return read;
    }
    uint64_t skipMatches(uint64_t count) override
    {
        uint64_t passed = 0;
        while (passed < count && nextMatch()) {
            passed++;
            // Without a filter on the payload, the rows of a stretch all match, so they can be
            // passed unread. If 100 are wanted and 30 more are known after the first, one step
            // passes 31.
            if (!ranges && !filtersPayload() && passed < count)
                passed += skipKnown(unsigned(std::min<uint64_t>(count - passed, UINT32_MAX)));
        }
        return passed;
    }
    bool skipTo(size32_t offset, size32_t length, const void *value) override
    {
        REQUIRE(where != Where::nowhere && where != Where::aimed && !ranges);
        REQUIRE(uint64_t(offset) + length <= file->tail.keyedSize);
        const byte *wanted = static_cast<const byte *>(value);
        // If the filter leaves only one value for the bytes before the offset, they and the wanted
        // bytes form the beginning of a key, which can be searched for. With offset 4 and length
        // 2, that is a search for 6 bytes. The answer is kept in orderedOffset until the next
        // rewind.
        if (offset && (offset == orderedOffset || isOrderedFrom(offset))) {
            orderedOffset = offset;
            memcpy(leading.data() + offset, wanted, length);
            wanted = leading.data();
            length += offset;
        } else if (offset) {
            // Matches are not in order of these bytes, so each has to be looked at. The current
            // row is left first, even if it would do.
            std::vector<byte> key(file->tail.keyedSize);
            do {
                if (!nextMatch())
                    return false;
                rows.reader.getKey(key.data());
            } while (memcmp(&key[offset], wanted, length) < 0);
            return true;
        }
        switch (where) {
        case Where::before:
            return arrive(rows.firstFrom(wanted, length));
        case Where::unread:
            return arrive(rows.settleFrom(wanted, length));
        case Where::onRow:
            return arrive(rows.nextFrom(wanted, length));
        default:
            return false;
        }
    }

    bool isOrderedFrom(size32_t offset) override
    {
        prepare();
        leading.resize(file->tail.keyedSize);
        // Also fills leading with the bytes before the offset, on which skipTo relies.
        return !ranges && keyFilter.isSingleValue(0, offset, leading.data());
    }

    const byte *queryRow() const override { return currentMatch().row; }
    size32_t queryRowSize() const override { return currentMatch().size; }
    const byte *queryKey() override
    {
        REQUIRE(where == Where::onRow);
        // Makes no row just for its key, but uses one that is there already.
        if (ranges || match.row)
            return queryRow();
        const byte *found = rows.reader.readKey();
        file->checkWhole();
        return found;
    }
    uint64_t queryFilePosition() const override
    {
        REQUIRE(where == Where::onRow);
        if (ranges)
            return ranges->part(part);
        const uint64_t position = rows.reader.filePosition();
        file->checkWhole();
        return position;
    }
    unsigned selectedPartition() override
    {
        prepare();
        const FileTail &tail = file->tail;
        std::vector<byte> value(tail.partitionBytes);
        // The result is 0 unless the filter fixes all bytes that the partition depends on.
        if (!tail.partitions || !keyFilter.isSingleValue(0, tail.partitionBytes, value.data()))
            return 0;
        return keyPartition(value.data(), tail.partitionBytes, tail.partitions);
    }

    // Counting moves the walker, so it leaves no current row: a rewind has to come before the next
    // match is read.
    uint64_t countMatches(uint64_t limit) override
    {
        prepare();
        where = Where::nowhere;
        uint64_t total = 0;
        if (ranges)
            for (unsigned at = 0; (at = ranges->find(at, keyFilter)) < ranges->count(); at++)
                total++;
        else
            total = countFrom(rows, *file, nullptr, 0, limit);
        flush(fileName());
        return total;
    }
    uint64_t countGroup(unsigned numFields) override
    {
        const std::vector<byte> group = currentGroup(numFields);
        KeyWalker others(keyFilter, stats); // `rows` must not move
        others.attach(file);
        return countFrom(others, *file, group.data(), size32_t(group.size()), UINT64_MAX);
    }
    bool nextGroup(unsigned numFields) override
    {
        std::vector<byte> group = currentGroup(numFields);
        const size32_t length = size32_t(group.size());
        // The incremented bytes are above all keys of this group, so the walker lands behind it.
        // If they cannot be incremented, the search ends.
        return arrive(increment(group.data(), length) && rows.nextFrom(group.data(), length));
    }

    unsigned numCursors() const override { return 1; }
    // Saving also flushes the counts, so it is not const.
    void saveCursor(MemoryBuffer &out) const override { const_cast<LocalKeyManager *>(this)->save(out); }
    void restoreCursor(MemoryBuffer &in) override;

    const byte *fetchBlob(uint64_t id, size32_t &size, const IContextLogger *blobLogger) override
    {
        return fetchBlobFrom(file, id, size, blobLogger);
    }

private:
    enum class Where
    {
        // no search has begun, or counting has ended it; only rewind and restoreCursor lead out of
        // this
        nowhere,
        before, // nextMatch finds the first match
        aimed,  // the same, and the first match is being prefetched
        unread, // a cursor was restored: the search continues with the reader's row
        onRow,
        end
    };

    const char *fileName() const { return key ? key->queryFileName() : ""; }
    void takeKey(IKeyIndex *newKey)
    {
        // The walker and the pointers below borrow from the old key, so they are cleared before
        // the key is replaced, which may free it. The new file is opened only when it is needed.
        rows.attach(nullptr);
        match.row = nullptr;
        leaveFile();
        where = Where::nowhere;
        file = nullptr;
        ranges = nullptr;
        key.set(openKeyOf(newKey));
    }
    void openFile()
    {
        REQUIRE(key);
        if (file)
            return;
        KeyFile &opened = key->file();
        if (key->isTopLevelKey() && !opened.tail.partitions) {
            ranges = &key->topLevelRanges();
        } else {
            rows.attach(&opened);
            noteRowsOf(opened);
        }
        // Set last: if something above throws, the next call tries again.
        file = &opened;
    }
    void prepare()
    {
        openFile();
        compileFilter(*file);
    }

    bool arrive(bool found)
    {
        // The walker vouches only for the key, so findAccepted tests the current row and the known
        // ones after it. If it moves the reader over 2 of 5 known rows, notePassed leaves 3;
        // without that the walker would count on rows that are already behind it. If none is
        // accepted, the walker goes on to the next allowed row.
        for (unsigned passed = 0; found; found = rows.next()) {
            const bool isAccepted = findAccepted(rows.reader, *file, match, rows.countKnown() + 1, passed);
            rows.notePassed(passed);
            areDense = !passed;
            if (isAccepted)
                break;
        }
        if (!found)
            return endSearch();
        where = Where::onRow;
        return true;
    }
    /// Returns no rows if the match has to be read alone.
    KeyRows readSeveral(unsigned most)
    {
        KeyRows read;
        // If no row can fail, the walker reads them itself and may go beyond the known ones.
        // Otherwise rows are tested together only if the last ones matched without a gap.
        if (passesRowsOf(file)) {
            read = rows.read(most);
            file->checkWhole();
            matches += read.count - 1;
        } else if (areDense && rows.countKnown() && readsTogether(file)) {
            read = readMatches(rows.reader, *file, std::min(most, rows.countKnown() + 1));
            // Here only the reader's rows were read, so the walker still has to move to the last
            // of them. In the case above, read has done that.
            rows.skipKnown(read.count - 1);
        }
        return read;
    }
    unsigned skipKnown(unsigned most)
    {
        const unsigned skipped = rows.skipKnown(most);
        // The stored row belongs to the place that was left. The next query makes the new one.
        if (skipped)
            match.row = nullptr;
        matches += skipped;
        return skipped;
    }
    bool arriveAtPart(unsigned from)
    {
        part = ranges->find(from, keyFilter);
        match.row = nullptr;
        if (part >= ranges->count())
            return endSearch();
        where = Where::onRow;
        return true;
    }
    // Tells the caller that no other match follows. One that stops then does not get to the flush
    // in endSearch, so this is claimed only if counts are noted together.
    bool endsHere() const { return !ranges && rows.isAtLast() && isOneOfMany && notesTogether(); }
    bool endSearch()
    {
        file->checkWhole(); // if there is a row, those who read it check this
        where = Where::end;
        if (!notesTogether())
            flush(fileName());
        return false;
    }
    const Match &currentMatch() const
    {
        REQUIRE(where == Where::onRow);
        // The match is a cache, filled at the first query after a move.
        if (!match.row)
            const_cast<LocalKeyManager *>(this)->makeMatch();
        return match;
    }
    void makeMatch()
    {
        if (!ranges)
            return makeRow(rows.reader, *file, match);
        match.row = ranges->row(part);
        match.size = ranges->rowSize();
    }

    std::vector<byte> currentGroup(unsigned numFields) const
    {
        REQUIRE(where == Where::onRow && !ranges);
        std::vector<byte> leading(file->tail.keyedSize);
        rows.reader.getKey(leading.data());
        leading.resize(leadingBytes(numFields, *file));
        return leading;
    }
    void save(MemoryBuffer &out);

    Linked<OpenKey> key;
    KeyFile *file = nullptr;                // null until the key is opened
    const TopLevelRanges *ranges = nullptr; // null unless this is a top-level key
    KeyWalker rows;                         // unused for a top-level key
    KeySieve sieve;
    uint64_t matchesBefore = 0; // `matches` when the search began
    Where where = Where::nowhere;
    bool isOneOfMany = false; // `aim` was called, as for one of many lookups
    unsigned part = 0;
    std::vector<byte> leading;  // the only value that the filter allows here, and after it what skipTo looks for
    size32_t orderedOffset = 0; // not 0: matches are in order from there on, and `leading` has the bytes before
    bool areDense = false;      // no row failed right before the match, so the next rows may match, too
    Match match;
};

// A place without a leaf is before the first row or after the last one.
void LocalKeyManager::save(MemoryBuffer &out)
{
    // The place is that of the next row to read. On row 41, which the caller already has, 42 is
    // saved; if the search was to continue with row 42, 42 is saved again. The leaf is the
    // reader's in both cases.
    REQUIRE(where != Where::nowhere && where != Where::aimed && !ranges);
    StoredPlace place{0, 0, 0};
    if (where == Where::end)
        place.row = file->tail.rows;
    else if (where != Where::before)
        place = {0, rows.reader.rowNumber() + (where == Where::onRow), rows.reader.leafNumber()};
    writeCursors(out, file->tail.head.build, {place});
    flush(fileName());
}

void LocalKeyManager::restoreCursor(MemoryBuffer &in)
{
    openFile();
    REQUIRE(!ranges);
    const std::vector<StoredPlace> places = readCursors(in, file->tail.head.build, fileName());
    // There is only one file here, so a cursor with several places or another key comes from a
    // different kind of search.
    if (places.size() != 1 || places[0].key)
        throwForeignCursor(fileName());
    const StoredPlace &place = places[0];
    // With a leaf, the reader has to find the row there. Without one, only the two ends are valid:
    // 0 and the number of rows. In an empty file both are 0, and the search begins again and finds
    // nothing.
    if (place.leaf ? !rows.reader.goTo(place.leaf, place.row) : place.row && place.row != file->tail.rows)
        throwForeignCursor(fileName());
    where = place.leaf ? Where::unread : place.row ? Where::end : Where::before;
    match.row = nullptr;
}

} // namespace keyfile

IKeyManager *createLocalKeyManager(const RtlRecord &record, IKeyIndex *key, const IContextLogger *logger, bool,
                                   bool notBlind)
{
    return new keyfile::LocalKeyManager(record, key, logger, notBlind);
}
