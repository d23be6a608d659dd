// Flat data files, as they are and compressed, changed and then sealed again, so that the checksum of their index
// holds. However they are read, from the disk or from memory, at once or going on in between, their rows are the same.
//
// The input: one byte whose bits tell how the file is stored; one byte for the number of changes; for each u16 place,
// from the end of the file, and what is added there; the rest is rows.

#include "kzn/kznfile/fileioarray.h"
#include "kzn/kznkey/memoryindex.h"
#include "kzn/kznkey/rowreader.h"
#include "platform/core/hash.h"
#include "platform/io/compress.h"
#include "platform/io/stream.h"
#include "platform/observe/log.h"
#include "platform/runtime/record.h"
#include "platform/runtime/serialize.h"
#include "tests/fuzz/memoryfile.h"
#include "tests/fuzz/rows.h"

#include <algorithm>
#include <functional>
#include <vector>

namespace {

enum Storing : byte
{
    isCompressed = 1,
    hasChecksums = 2,
    hasSmallBlocks = 4,
    hasTwoParts = 8,
    isGrouped = 16,
    isTranslated = 32,
    isExtended = 64, // before it is read
    isUsed = 128     // in all ways that a query has
};

// ---- The file ------------------------------------------------------------------------------------------------------

Owned<MemoryFile> pack(const std::string &rows, byte storing)
{
    Owned<MemoryFile> file(new MemoryFile);
    const Owned<IFile> name(new MemoryFileName(file.get()));
    for (bool extends : {false, true}) {
        if (extends && !(storing & isExtended))
            break;
        const Owned<IFileIO> out(createCompressedFileWriter(name.get(), 0, extends, storing & hasChecksums, nullptr,
                                                            COMPRESS_METHOD_LZ4, storing & hasSmallBlocks ? 50 : 0));
        out->write(out->size(), size32_t(rows.size()), rows.data());
        out->close();
    }
    return file;
}

/// The checksum of index and tail stands at the end, the place where they begin at the tail's.
void seal(std::string &file)
{
    constexpr size_t tailSize = 24;
    uint64_t index;
    memcpy(&index, &file[file.size() - tailSize], sizeof(index));
    if (index > file.size() - tailSize)
        return;
    Crc32 crc;
    crc.add(file.size() - sizeof(uint32_t) - index, &file[index]);
    const uint32_t sum = crc.value();
    memcpy(&file[file.size() - sizeof(sum)], &sum, sizeof(sum));
}

// ---- Its rows ------------------------------------------------------------------------------------------------------

struct Format
{
    Format(bool isGrouped, const char *wantedLayout)
        : stored(createRecordMeta(fuzzedLayout, isGrouped)), wanted(createRecordMeta(wantedLayout))
    {
        const int storedCrc = int(rtlFormatCrc(stored.get())), crc = int(rtlFormatCrc(wanted.get()));
        translators.take(createTranslatorSet(
            {{"a::file", true, FileFormatMode::flat, storedCrc, stored.get()}},
            {crc, wanted.get(), crc, wanted.get(), RecordTranslationMode::Payload, FileFormatMode::flat, "fuzzed"}));
        filter.addFilter(createFieldFilter(wanted->queryRecordAccessor(true), "id=..1000,1000000000.."));
    }
    const RtlRecord &queryStored() const { return translators->queryActualLayout(0)->queryRecordAccessor(true); }

    const Owned<IOutputMetaData> stored, wanted;
    Owned<ITranslatorSet> translators;
    RowFilter filter;
};

const Format &findFormat(byte storing)
{
    static const char other[] =
        "unsigned8 id; string10 name; dataset{real8 x} points; real8 money; int8 p @fileposition";
    static const Format formats[] = {{false, fuzzedLayout}, {false, other}, {true, fuzzedLayout}, {true, other}};
    return formats[(storing & isGrouped ? 2 : 0) + (storing & isTranslated ? 1 : 0)];
}

struct Reading
{
    std::vector<std::string> rows; // with their places; "" where a group ends
    bool isRefused = false;
    bool operator==(const Reading &) const = default;
};

/// Up to that many rows; then the cursor is where it goes on.
void readRows(Reading &read, IDirectReader &reader, IOutputMetaData &wanted, bool isUsed, size_t most = SIZE_MAX)
{
    for (unsigned nulls = 0; nulls < 2 && read.rows.size() < most;) {
        const byte *row = reader.nextRow();
        if (!row) {
            read.rows.emplace_back();
            nulls++;
            continue;
        }
        nulls = 0;
        read.rows.push_back(std::to_string(reader.getFilePosition(row)) + " ");
        read.rows.back().append(reinterpret_cast<const char *>(row), wanted.getRecordSize(row));
        if (isUsed)
            useRow(wanted, row);
        reader.finishedRow();
    }
}

/// By their places, the last one first, as rows are fetched that an index has found.
bool areFetched(const std::vector<std::string> &rows, IFileIO *file, const Format &format)
{
    constexpr size32_t bytesAround = 100;
    const Owned<ISerialInputStream> stream(createFileSerialStream(file, 0, unknownFileSize, bytesAround));
    const Owned<ISourceRowPrefetcher> prefetcher(format.translators->getPrefetcher(0));
    CVundContiguousRowBuffer fetched(stream.get());
    return std::all_of(rows.rbegin(), rows.rend(), [&](const std::string &row) {
        if (row.empty())
            return true;
        size_t digits;
        stream->reset(std::stoull(row, &digits));
        fetched.clear();
        prefetcher->readAhead(fetched);
        return asText(fetched.queryRow(), fetched.queryRowSize()) == std::string_view(row).substr(digits + 1);
    });
}

class DataFile
{
public:
    DataFile(IFileIOArray *parts, byte storing) : file(new ChannelFile(parts)), format(findFormat(storing)) {}

    Reading read(bool isUsed) const
    {
        Reading read;
        read.isRefused = !reads([&] { readRows(read, *open(0), wanted, isUsed); });
        return read;
    }
    /// By two readers: the second one begins where the first one was told to end.
    Reading readOn(size_t rowsBefore) const
    {
        Reading read;
        read.isRefused = !reads([&] {
            MemoryBuffer cursor;
            {
                const Owned<IDirectReader> first = open(0);
                readRows(read, *first, wanted, false, rowsBefore);
                first->serializeCursorPos(cursor);
            }
            while (!read.rows.empty() && read.rows.back().empty()) // it has read all
                read.rows.pop_back();
            readRows(read, *open(cursor.peek<uint64_t>()), wanted, false);
        });
        return read;
    }
    bool load() const
    {
        return reads([&] { file->loadImage(); });
    }
    /// False: the file cannot be indexed.
    bool readByIndex(Reading &read) const
    {
        UnsignedArray fields;
        fields.append(0);
        const Owned<InMemoryIndex> index(new InMemoryIndex(format.queryStored(), fields));
        if (!reads([&] { index->build(*file); }))
            return false;
        RowFilter stored;
        copyFilter(format.filter, *format.translators, 0, stored);
        const Owned<IDirectReader> reader(
            createIndexReader(*file, *index, std::move(stored), NotFound, format.translators.get()));
        read.isRefused = !reads([&] { readRows(read, *reader, wanted, false); });
        return true;
    }

private:
    Owned<IDirectReader> open(offset_t from) const
    {
        return Owned<IDirectReader>(createStreamReader(*file,
                                                       createChannelStream(*file, 0, file->queryParts().size(), from),
                                                       format.filter, true, format.translators.get()));
    }

    const Owned<ChannelFile> file;
    const Format &format;
    IOutputMetaData &wanted = *rtlDiskForm(format.wanted.get());
};

} // namespace

int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    [[maybe_unused]] static const bool isSilent = (removeLog(), true);
    if (size < 2)
        return 0;
    const byte storing = data[0];
    const size_t numChanges = std::min<size_t>(data[1], (size - 2) / 3);
    const uint8_t *const changes = data + 2, *const rowsBegin = changes + 3 * numChanges;
    const std::string rows(rowsBegin, data + size);

    Owned<MemoryFile> stored(new MemoryFile(rows));
    Owned<IFileIO> file(stored.getLink());
    if (storing & isCompressed) {
        stored = pack(rows, storing);
        std::string &bytes = stored->bytes;
        for (size_t i = 0; i < numChanges; i++) {
            uint16_t place;
            memcpy(&place, changes + 3 * i, sizeof(place));
            bytes[bytes.size() - 1 - place % bytes.size()] += char(changes[3 * i + 2]);
        }
        seal(bytes);
        const Owned<IFile> name(new MemoryFileName(stored.get()));
        if (!reads([&] { file.take(createCompressedFileReader(name.get())); }))
            return 0;
    }
    Owned<CFileIOArray> parts(new CFileIOArray);
    for (unsigned i = 0; i <= (storing & hasTwoParts ? 1u : 0u); i++)
        parts->addFile(file.getLink(), i * file->size(), 0, "a::file", 0);

    const DataFile streamed(parts.get(), storing), loaded(parts.get(), storing);
    const Reading all = streamed.read(storing & isUsed);
    if (!(storing & isGrouped))
        MUST_HOLD(streamed.readOn(data[1] % 4) == all);
    if (!loaded.load()) {
        MUST_HOLD(all.isRefused);
        return 0;
    }
    MUST_HOLD(loaded.read(false) == all);
    if (!(storing & (hasTwoParts | isTranslated)))
        MUST_HOLD(areFetched(all.rows, file.get(), findFormat(storing)));
    if (storing & isGrouped)
        return 0;
    Reading indexed;
    if (!loaded.readByIndex(indexed)) {
        MUST_HOLD(all.isRefused);
    } else if (!all.isRefused) {
        MUST_HOLD(!indexed.isRefused);
        MUST_HOLD(std::is_permutation(indexed.rows.begin(), indexed.rows.end(), all.rows.begin(), all.rows.end()));
    }
    return 0;
}
