// What both kinds of key managers share: conditions, rows as the query expects them, blobs, statistics.
#pragma once

#include "platform/core/buffer.h"
#include "platform/index/keywalker.h"
#include "platform/index/openkey.h"
#include "platform/index/payloadfilter.h"
#include "platform/runtime/fieldranges.h"
#include "platform/runtime/translate.h"

namespace keyfile {

// One thread may make the managers of many. They share no cache line: the heap gives lines of their own to objects as
// large as these.
class KeyManager : public CInterfaceOf<IKeyManager>
{
public:
    void useTranslator(const IDynamicTransform *newTranslator) override;
    void append(IKeySegmentMonitor *monitor) override;
    void append(FFoption, const IFieldFilter *taken) override;
    void append(const RtlRecord &record, const FieldRanges &ranges) override;
    void sealFilter() override { sealed = true; }
    void clearFilter() override;
    StringBuffer &describeFilter(StringBuffer &out) const override;
    void aim() override {} // unless it pays
    KeyRows readRows(unsigned) override { return {queryRow(), 1, queryRowSize()}; }
    uint64_t skipMatches(uint64_t count) override;
    const byte *queryKey() override { return queryRow(); } // unless there is a shorter way
    void dropBlobs() override { blobs.clear(); }
    void noteCounts() override;

protected:
    KeyManager(const RtlRecord &record, const IContextLogger *logger, bool notBlind);
    ~KeyManager() override;

    struct Match // a row as the query expects it
    {
        const byte *row = nullptr; // null: not made yet
        size32_t size = 0;
        MemoryBuffer translated;
    };
    void makeRow(KeyReader &reader, const KeyFile &file, Match &match)
    {
        const byte *row = reader.readRow(match.size);
        file.checkWhole();
        match.row = &file == fittingFile ? row : fitRow(reader, file, row, match);
    }
    // Its rows are known to be passed on as they are, all of one size.
    bool passesRowsOf(const KeyFile *file) const { return file == fittingFile && !filtersPayload(); }
    // The match and those right behind it, out of `most` rows of its leaf. For rows of which `readsTogether`.
    KeyRows readMatches(KeyReader &reader, const KeyFile &file, unsigned most);
    bool readsTogether(const KeyFile *file) const
    {
        return !translator && !payload.needsRow() && (file == fittingFile || !file->tail.fixedRow);
    }
    // Some conditions are not on the key.
    bool filtersPayload() const { return !payload.isEmpty(); }
    // True when the conditions on its payload hold.
    bool accepts(KeyReader &reader, const KeyFile &file, Match &match)
    {
        unsigned passed;
        return findAccepted(reader, file, match, 1, passed);
    }
    // From the reader's row on to the first of which this is true: one of `most` in its leaf. Else it is at the last of
    // these. In either case it `passed` those before.
    bool findAccepted(KeyReader &reader, const KeyFile &file, Match &match, unsigned most, unsigned &passed)
    {
        match.row = nullptr;
        if (filtersPayload())
            return findPayload(reader, file, match, most, passed);
        matches++;
        passed = 0;
        return true;
    }
    // Matches that begin with these bytes; may stop above the limit. Moves the walker.
    uint64_t countFrom(KeyWalker &walker, const KeyFile &file, const byte *leading, size32_t length, uint64_t limit);
    // Where the file alone tells that its rows are as expected: else each row is looked at.
    void noteRowsOf(const KeyFile &file);
    void leaveFile() // another one follows
    {
        blobs.clear();
        fittingFile = nullptr;
    }
    /// Whether a search may leave its statistics to later ones, as nobody judges each.
    static bool notesTogether();
    void compileFilter(const KeyFile &file)
    {
        const size32_t keyedSize = file.tail.keyedSize;
        if (compiled && keyFilter.keySize() == keyedSize)
            return;
        if (knowsPayload && sealed && !filters.numFilters() && keyFilter.replaceValues(ranges, keyedSize)) {
            compiled = true;
            if (filtersPayload())
                payload.noteValues();
        } else {
            compileFilter(keyedSize);
        }
    }
    size32_t leadingBytes(unsigned numFields, const KeyFile &file) const;
    const byte *fetchBlobFrom(KeyFile *file, uint64_t id, size32_t &size, const IContextLogger *logger);
    void flush(const char *fileName);
    void flushQuietly(const char *fileName) noexcept;

    const RtlRecord &record;
    const size32_t sizeOfPlace; // what rows have behind the record: 0 where that ends with their position
    const IContextLogger *const logger;
    const bool notBlind;
    bool sealed = false, compiled = false;
    KeyFilter keyFilter;
    IndexStats stats;
    uint64_t matches = 0; // since the last flush

private:
    void compileFilter(size32_t keyedSize);
    bool findPayload(KeyReader &reader, const KeyFile &file, Match &match, unsigned most, unsigned &passed);
    unsigned countAccepted(KeyReader &reader, const KeyFile &file, Match &match, unsigned most, unsigned &passed);
    const byte *fitRow(const KeyReader &reader, const KeyFile &file, const byte *row, Match &match);
    void checkLayout(const KeyFile &file, const byte *row, size32_t size);

    FieldRanges ranges;                                  // the conditions,
    RowFilter filters;                                   // and those of another kind
    Linked<const IDynamicTransform> translator;          // null when rows stay as they are
    const KeyFile *fittingFile = nullptr;                // whose rows are known to be as expected, all of one size
    std::vector<unsigned> payloadRanges, payloadFilters; // the numbers of those that are not on the key
    bool knowsPayload = false;                           // these are in
    PayloadFilter payload;
    std::vector<NodeBuffer> blobs;
};

} // namespace keyfile
