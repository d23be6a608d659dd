/*
 * Gathers the conditions of a query, splits them into those on the key and those on the payload,
 * and applies the latter to the rows that a reader finds by the former. Conditions can be added
 * until the filter is sealed; compileFilter then needs the seal, and the row and count methods use
 * what it made. Rows are tested as they are stored, and only then checked against the expected
 * layout and translated. Blobs and the reports of seeks and matches are handled here too.
 */
#include "platform/index/keymanager.h"
#include "platform/core/caught.h"
#include "platform/core/runscope.h"
#include "platform/index/settings.h"
#include "platform/observe/log.h"
#include "platform/runtime/transform.h"

namespace keyfile {

// `sizeOfPlace` is how many bytes at the end of a row the record does not describe: none if its
// own last field is the file position. So `size - sizeOfPlace` is what the record has to measure.
KeyManager::KeyManager(const RtlRecord &record, const IContextLogger *logger, bool notBlind)
    : record(record), sizeOfPlace(record.hasTrailingFileposition() ? 0 : positionSize), logger(logger),
      notBlind(notBlind), payload(record)
{
}
KeyManager::~KeyManager() {}

void KeyManager::useTranslator(const IDynamicTransform *newTranslator)
{
    // A translator that would change nothing is dropped, so a null `translator` means that stored
    // rows are returned as they are.
    translator.set(newTranslator && newTranslator->isNeeded() ? newTranslator : nullptr);
    // The layout was found to fit under the old translator, and the payload fields were located in
    // its stored layout, so both have to be worked out again. Conditions on the key stay compiled,
    // as keyed fields are the same in both layouts.
    fittingFile = nullptr;
    if (filtersPayload())
        knowsPayload = compiled = false;
}

// ---- Conditions ----------------------------------------------------------------------------------------------------

void KeyManager::append(IKeySegmentMonitor *)
{
    throwError(errorInternal, "Index conditions of the older form are not supported");
}

void KeyManager::append(FFoption, const IFieldFilter *taken)
{
    // Owns the filter from the start, so it is released if the check below throws or if `ranges`
    // has taken over its condition.
    Owned<const IFieldFilter> filter(taken);
    REQUIRE(!sealed);
    if (!ranges.add(record, *filter))
        filters.addFilter(filter.detach());
}

void KeyManager::append(const RtlRecord &given, const FieldRanges &added)
{
    REQUIRE(!sealed);
    // Only an empty set can be replaced by a plain copy; otherwise the new conditions have to be
    // joined with those already there.
    if (ranges.count())
        return IIndexReadContext::append(given, added);
    ranges = added;
}

void KeyManager::clearFilter()
{
    if (filters.numFilters())
        filters.clear();
    ranges.clear();
    sealed = compiled = false;
}

StringBuffer &KeyManager::describeFilter(StringBuffer &out) const
{
    for (unsigned i = 0; i < ranges.count(); i++)
        Owned<IFieldFilter>(ranges.createFilter(record, i))->describe(out.append(i ? " and " : ""));
    for (unsigned i = 0; i < filters.numFilters(); i++)
        filters.queryFilter(i)->describe(out.append(i ? " and " : ""));
    return out;
}

void KeyManager::compileFilter(size32_t keyedSize)
{
    REQUIRE(sealed);
    // Cleared first, so that an exception on the way does not leave a half-made filter marked as
    // compiled.
    knowsPayload = compiled = false;
    payload.clear();
    if (filters.numFilters()) {
        keyFilter.compile(record, ranges, filters, keyedSize, payloadRanges, payloadFilters);
        for (const unsigned i : payloadFilters)
            payload.add(*filters.queryFilter(i));
    } else {
        keyFilter.compile(record, ranges, keyedSize, payloadRanges);
    }
    for (const unsigned i : payloadRanges)
        payload.add(ranges, i);
    // Payload conditions are tested on stored rows, so their fields are looked up in the stored
    // layout, which is the translator's if there is one. Null stands for a translation that is not
    // possible.
    if (filtersPayload())
        payload.findFields(!translator                ? &record
                           : translator->isPossible() ? &translator->queryStored()
                                                      : nullptr,
                           keyedSize);
    knowsPayload = compiled = true;
}

// Returns how many bytes the first `numFields` fields take. With fields of 4 and 8 bytes, two
// fields give 4 + 8 = 12. The last of them needs a fixed size and has to end within the key.
size32_t KeyManager::leadingBytes(unsigned numFields, const KeyFile &file) const
{
    if (!numFields)
        return 0;
    const RtlField &last = record.queryField(numFields - 1);
    REQUIRE(!last.anchor && last.type.size && last.delta + last.type.size <= file.tail.keyedSize);
    return last.delta + last.type.size;
}

uint64_t KeyManager::skipMatches(uint64_t count)
{
    for (uint64_t passed = 0; passed < count; passed++)
        if (!nextMatch())
            return passed;
    return count;
}

// ---- Rows ----------------------------------------------------------------------------------------------------------

void KeyManager::noteRowsOf(const KeyFile &file)
{
    // `fixedRow` leaves out the file position. If it is 20, a record that ends with the position
    // has to have 28 bytes, and any other 20. One comparison then holds for all rows of the file,
    // so readMatches need not measure them.
    if (file.tail.fixedRow && !translator && record.getFixedSize() == file.tail.fixedRow + positionSize - sizeOfPlace)
        fittingFile = &file;
}

static void throwOtherLayout(const KeyFile &file) { file.throwInvalid("its rows have a different layout"); }

// The file may have another layout than the catalogue says.
void KeyManager::checkLayout(const KeyFile &file, const byte *row, size32_t size)
{
    const RtlRecord &stored = translator ? translator->queryStored() : record;
    const size32_t expected = stored.hasTrailingFileposition() ? size : size - positionSize;
    const size32_t fixed = stored.getFixedSize();
    // A layout without a fixed size is measured on this row, so the answer holds for this row
    // only.
    if ((fixed ? fixed : stored.measure(row, expected)) != expected)
        throwOtherLayout(file);
    noteRowsOf(file);
}

// Returns the stored row itself, or a translated copy in `match.translated`, which the next
// translation overwrites. `match.size` is changed to fit the copy.
const byte *KeyManager::fitRow(const KeyReader &reader, const KeyFile &file, const byte *row, Match &match)
{
    if (!translator && !file.tail.fixedRow) { // the usual case: each row is measured
        if (record.measure(row, match.size - sizeOfPlace) != match.size - sizeOfPlace)
            throwOtherLayout(file);
        return row;
    }
    checkLayout(file, row, match.size);
    if (!translator)
        return row;
    const byte *position = row + match.size - positionSize;
    FetchVirtualFieldCallback virtualFields(reader.filePosition());
    match.translated.clear();
    translator->translate(match.translated, virtualFields, row);
    // The translated layout has no field for the position here, so the stored bytes are added
    // again to keep it at the end of the row.
    if (sizeOfPlace)
        match.translated.append(positionSize, position);
    match.size = match.translated.length();
    return match.translated.toByteArray();
}

KeyRows KeyManager::readMatches(KeyReader &reader, const KeyFile &file, unsigned most)
{
    const bool isTested = filtersPayload();
    const KeyRows rows = reader.readWhile(most, [&](const byte *stored, size32_t size) {
        // A row of another layout ends the batch just as a rejected one does; no error is raised
        // for it here.
        return !isTested || payload.test(stored, size) == PayloadFilter::accepted;
    });
    file.checkWhole();
    if (&file != fittingFile)
        for (unsigned i = 0; i < rows.count; i++) {
            const size32_t size = rows.sizeOf(i) - sizeOfPlace;
            if (record.measure(rows[i], size) != size)
                throwOtherLayout(file);
        }
    // The first row is the current match, which has been counted already.
    matches += rows.count - 1;
    return rows;
}

bool KeyManager::findPayload(KeyReader &reader, const KeyFile &file, Match &match, unsigned most, unsigned &passed)
{
    // Holds the answer for the last row tested, so at least one row has to be tested before it is
    // used.
    PayloadFilter::Answer answer;
    passed = reader.passFailing(most, payload, [&](const byte *stored, size32_t size) {
        checkStep();
        answer = payload.test(stored, size);
        return answer == PayloadFilter::rejected;
    });
    file.checkWhole();
    if (answer == PayloadFilter::otherLayout)
        throwOtherLayout(file);
    bool accepted = answer == PayloadFilter::accepted;
    // Some conditions can only be tested on the finished row, so until then the acceptance is
    // provisional.
    if (accepted && payload.needsRow()) {
        makeRow(reader, file, match);
        accepted = payload.acceptsRow(match.row);
    }
    // `matches` counts rows that the key conditions let through. If three rows are passed and the
    // fourth is accepted, it grows by 4 and `postFiltered` by 3; if the fourth fails too, both
    // grow by 4.
    matches += passed + 1;
    stats.postFiltered += passed + !accepted;
    return accepted;
}

/// Counts the rows that meet the conditions on the payload, out of `most` rows from the reader's row on. May look at
/// fewer. `passed` gets how many it looked at, without the last one.
unsigned KeyManager::countAccepted(KeyReader &reader, const KeyFile &file, Match &match, unsigned most,
                                   unsigned &passed)
{
    // The rows passed were all rejected, so the result, 0 or 1, is the count.
    if (payload.needsRow())
        return findPayload(reader, file, match, most, passed);
    unsigned accepted = 0;
    PayloadFilter::Answer answer;
    passed = reader.passFailing(most, payload, [&](const byte *stored, size32_t size) {
        checkStep();
        answer = payload.test(stored, size);
        accepted += answer == PayloadFilter::accepted;
        // Goes on after accepted and rejected rows alike.
        return answer != PayloadFilter::otherLayout;
    });
    file.checkWhole();
    if (answer == PayloadFilter::otherLayout)
        throwOtherLayout(file);
    matches += passed + 1;
    stats.postFiltered += passed + 1 - accepted;
    return accepted;
}

// Counts rows from the first one whose key starts with the `length` bytes at `leading`. With
// conditions on the payload, whole batches are added, so the total can go well over the limit:
// with a limit of 10, a total of 8 and a batch of 5 give 13.
uint64_t KeyManager::countFrom(KeyWalker &walker, const KeyFile &file, const byte *leading, size32_t length,
                               uint64_t limit)
{
    if (!filtersPayload()) {
        const uint64_t total = walker.count(leading, length, limit);
        file.checkWhole();
        return total;
    }
    Match counted;
    std::vector<byte> key(file.tail.keyedSize);
    uint64_t total = 0;
    for (bool found = walker.firstFrom(leading, length); found && total <= limit; found = walker.next()) {
        if (length) {
            walker.reader.getKey(key.data());
            if (memcmp(key.data(), leading, length))
                break;
        }
        unsigned passed;
        // With leading bytes to compare, each row needs its own look at the key, so batches have
        // one row. Without them, a batch is the current row and those known to follow.
        total += countAccepted(walker.reader, file, counted, length ? 1 : walker.countKnown() + 1, passed);
        // The reader has moved on by `passed` rows, which the walker has to know before it goes to
        // the next one.
        walker.notePassed(passed);
    }
    file.checkWhole();
    return total;
}

// ---- Blobs ---------------------------------------------------------------------------------------------------------

// The id comes from a row, so it may be any number.
const byte *KeyManager::fetchBlobFrom(KeyFile *file, uint64_t id, size32_t &size, const IContextLogger *blobLogger)
{
    size = 0;
    if (!id)
        return reinterpret_cast<const byte *>("");
    // Comes after the test for id 0, so an empty blob can be fetched without a file.
    REQUIRE(file);
    // An id is an offset in the file: with nodes of 8192 bytes, 20000 is slot 3616 of the node
    // that begins at 16384.
    const uint64_t slot = id % file->nodeSize();
    if (id >= file->size())
        throwErrorf(errorDamagedIndex, "Index %s is damaged at offset %llu", file->queryName(), (unsigned long long)id);
    const uint32_t node = file->nodeAt(id);
    IndexStats blobStats;
    NodeRef ref;
    file->open(ref, NodeBlob, node, blobStats);
    BlobView view(ref.get());
    if (!view.endsBefore(file->endOfNodes(), unsigned(slot)))
        file->throwDamaged(node);
    NodeBuffer blob;
    file->expand(view, unsigned(slot), node, size, blob);
    file->checkWhole();
    // The manager keeps the buffer, as the caller gets only a pointer into it.
    blobs.push_back(std::move(blob));
    blobStats.flush(blobLogger ? blobLogger : logger);
    return blobs.back().get();
}

// ---- Statistics ----------------------------------------------------------------------------------------------------

bool KeyManager::notesTogether() { return !indexSettings.maxSeeksPerMatch.load(std::memory_order_relaxed); }

void KeyManager::flush(const char *fileName)
{
    // The seeks are read before noteCounts hands over the statistics, and `matches` starts again
    // from 0 for the next report.
    const uint64_t seeks = stats.seeks, found = std::exchange(matches, 0);
    const unsigned most = indexSettings.maxSeeksPerMatch.load(std::memory_order_relaxed);
    // A limit of 0 turns the warning off and must be tested before the division. No matches count
    // as one: with a limit of 100, 250 seeks without a match warn, as 2 is above 1, but 150 do
    // not.
    if (most && notBlind && seeks / most > std::max<uint64_t>(found, 1))
        logOperatorWarning("WARNING: index %s: %llu seeks for %llu matches", fileName, (unsigned long long)seeks,
                           (unsigned long long)found);
    noteCounts();
}

void KeyManager::noteCounts()
{
    // The filter leaves the start of the key open, so all seeks count as wild.
    if (keyFilter.isWildAtFirst())
        stats.wildSeeks = stats.seeks;
    stats.flush(logger);
}

// For destructors: a logger that throws must not end the process.
void KeyManager::flushQuietly(const char *fileName) noexcept
{
    try {
        flush(fileName);
    } catch (...) {
        dropCaught();
    }
}

} // namespace keyfile
