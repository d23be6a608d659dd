// The common part of both key managers: conditions, rows in the layout that the query expects, blobs and statistics.
#pragma once

#include "platform/core/buffer.h"
#include "platform/index/keywalker.h"
#include "platform/index/openkey.h"
#include "platform/index/payloadfilter.h"
#include "platform/runtime/fieldranges.h"
#include "platform/runtime/translate.h"

namespace keyfile {

// One thread may create the managers that other threads use. They share no cache line, because the heap aligns objects
// of this size to cache lines.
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
    unsigned findNextKey(IKeyIndexSet &, unsigned from) override { return from; }
    void aim() override {} // derived classes have one if it pays
    KeyRows readRows(unsigned) override { return {queryRow(), 1, queryRowSize()}; }
    uint64_t skipMatches(uint64_t count) override;
    const byte *queryKey() override { return queryRow(); } // derived classes may have a quicker way
    void dropBlobs() override { blobs.clear(); }
    void noteCounts() override;

protected:
    KeyManager(const RtlRecord &record, const IContextLogger *logger, bool notBlind);
    ~KeyManager() override;

    struct Match // a row in the layout that the query expects
    {
        const byte *row = nullptr; // null until somebody needs the row
        size32_t size = 0;
        MemoryBuffer translated;
    };
    void makeRow(KeyReader &reader, const KeyFile &file, Match &match)
    {
        const byte *row = reader.readRow(match.size);
        file.checkWhole();
        match.row = &file == fittingFile ? row : fitRow(reader, file, row, match);
    }
    // True if every row matches that the key filter allows, and rows can be passed on as they are in the file, in one
    // size.
    bool passesRowsOf(const KeyFile *file) const { return file == fittingFile && !filtersPayload(); }
    // Reads the current match and the matches right after it. Looks at `most` rows, which the leaf has to have. Only
    // for files for which `readsTogether` is true.
    KeyRows readMatches(KeyReader &reader, const KeyFile &file, unsigned most);
    bool readsTogether(const KeyFile *file) const
    {
        return !translator && !payload.needsRow() && (file == fittingFile || !file->tail.fixedRow);
    }
    // True if some conditions are not on the key.
    bool filtersPayload() const { return !payload.isEmpty(); }
    // Returns true if the reader's row meets the conditions on the payload.
    bool accepts(KeyReader &reader, const KeyFile &file, Match &match)
    {
        unsigned passed;
        return findAccepted(reader, file, match, 1, passed);
    }
    // Moves the reader to the first row, from the current one on, that meets these conditions. Looks at `most` rows,
    // which the leaf has to have. If none does, returns false and leaves the reader at the last of them. `passed` gets
    // by how many rows it moved.
    bool findAccepted(KeyReader &reader, const KeyFile &file, Match &match, unsigned most, unsigned &passed)
    {
        match.row = nullptr;
        if (filtersPayload())
            return findPayload(reader, file, match, most, passed);
        matches++;
        passed = 0;
        return true;
    }
    // Counts the matches whose key begins with these bytes. May stop once there are more than `limit`. Moves the
    // walker.
    uint64_t countFrom(KeyWalker &walker, const KeyFile &file, const byte *leading, size32_t length, uint64_t limit);
    // Sets `fittingFile` if the sizes that the file names show that its rows have the expected layout. Otherwise each
    // row is checked.
    void noteRowsOf(const KeyFile &file);
    void leaveFile() // call this before another file is used
    {
        blobs.clear();
        fittingFile = nullptr;
    }
    /// Returns true if the statistics of several searches may be reported together. This is not so if each search is
    /// checked for too many seeks.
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
    const size32_t sizeOfPlace; // of the file position after the record; 0 if it is the record's last field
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

    FieldRanges ranges;                         // the conditions
    RowFilter filters;                          // the conditions that FieldRanges cannot express
    Linked<const IDynamicTransform> translator; // null if rows are not translated
    const KeyFile *fittingFile = nullptr; // the file whose rows are known to have the expected layout, in one size
    std::vector<unsigned> payloadRanges, payloadFilters; // the numbers of the conditions that are not on the key
    bool knowsPayload = false;                           // whether these are in `payload`
    PayloadFilter payload;
    std::vector<NodeBuffer> blobs;
};

} // namespace keyfile
