/*
 * Builds and reads the small index that tells which part of a larger one may hold a key. Building
 * writes either the first key of each part that has rows, with the part's number, and then a
 * closing key, or, if there are partition fields, only the number of parts and the size of these
 * fields. Reading loads all entries into memory, where a search steps from one range that a filter
 * may match to the next. Part numbers start at 1, because 0 marks the closing entry.
 */
#include "platform/index/toplevel.h"
#include "platform/core/hash.h"
#include "platform/index/filebuilder.h"
#include "platform/index/keyreader.h"
#include "platform/index/openkey.h"
#include "platform/runtime/record.h"
#include "platform/tree/tree.h"

namespace keyfile {

TopLevelRanges::TopLevelRanges(KeyFile &file) : keySize(file.tail.keyedSize)
{
    const bool hasRanges = file.tail.rows != 0; // an index without keys has none
    // Entries are counted in an unsigned, and the search compares keySize bytes of each, so both
    // limits have to hold before rows are loaded.
    if (!file.tail.isTopLevel || file.tail.rows > UINT32_MAX || (hasRanges && file.tail.fixedRow != keySize))
        file.throwInvalid("not the top-level part of an index");
    IndexStats stats;
    KeyReader reader(stats);
    reader.attach(&file);
    const std::vector<byte> lowest(keySize);
    for (reader.seek(lowest.data()); !reader.atEnd(); reader.next()) {
        size32_t size;
        const byte *row = reader.readRow(size);
        rows.insert(rows.end(), row, row + size);
    }
    file.checkWhole();
    numEntries = unsigned(rows.size() / rowSize()); // a damaged file may have fewer than it says
}

// The range of an entry includes its own key and that of the next entry, because a part may end with the key that the
// next part begins with.
unsigned TopLevelRanges::find(unsigned from, const KeyFilter &filter) const
{
    std::vector<byte> wanted(keySize);
    while (from + 1 < numEntries) {
        std::copy_n(row(from), keySize, wanted.data());
        if (filter.lift(wanted.data()) == KeyFilter::none)
            break;
        if (memcmp(wanted.data(), row(from + 1), keySize) <= 0) {
            if (part(from))
                return from;
            from++;
            continue;
        }
        // The key of entry from + 1 is below the wanted one, so the search starts after it. With
        // keys 10, 20, 30, 40 and 35 wanted from entry 0, low ends at 3, and from becomes 2, the
        // range from 30 to 40. As from always grows here, the loop ends.
        unsigned low = from + 2, high = numEntries;
        while (low < high) {
            unsigned middle = low + (high - low) / 2;
            if (memcmp(row(middle), wanted.data(), keySize) < 0)
                low = middle + 1;
            else
                high = middle;
        }
        if (low == numEntries)
            break;
        from = low - 1;
    }
    return numEntries;
}

// ---- Building ------------------------------------------------------------------------------------------------------

// Returns how many bytes the leading fields take. The metadata of the parts tells their layout.
static size32_t sizeOfFields(const IPropertyTree &metadata, unsigned numFields, size32_t keySize)
{
    const char *layout = metadata.queryText("_record_OXT");
    Owned<IOutputMetaData> meta(createRecordMeta(layout ? layout : ""));
    const RtlRecord &record = meta->queryRecordAccessor(true);
    REQUIRE(numFields <= record.countFields());
    const RtlField &last = record.queryField(numFields - 1);
    REQUIRE(!last.anchor && last.type.size && last.delta + last.type.size <= keySize);
    // A last field at 4 with 8 bytes gives 12, which includes all that is before it.
    return last.delta + last.type.size;
}

// Parts with the keys 1 to 5, none, and 5 to 9 give the entries (1, 1), (5, 3) and (9, 0): an
// empty part is left out but keeps its number.
static void addRanges(IKeyBuilder &builder, IKeyIndexSet &parts, size32_t keySize)
{
    std::vector<byte> key(keySize);
    const std::vector<byte> lowest(keySize);
    bool any = false;
    IndexStats stats;
    KeyReader reader(stats);
    for (unsigned i = 0; i < parts.count(); i++) {
        OpenKey *part = openKeyOf(parts.queryKey(i));
        if (!part || !part->numRows())
            continue;
        if (part->keyedSize() != keySize)
            part->file().throwInvalid("its keys have a different size");
        reader.attach(&part->file());
        reader.seek(lowest.data());
        reader.getKey(key.data());
        builder.addRow(key.data(), i + 1, keySize);
        reader.seekLast();
        reader.getKey(key.data());
        any = true;
    }
    // Here key still holds the last key of the last part that has rows, which closes that part's
    // range.
    if (any)
        builder.addRow(key.data(), 0, keySize);
}

} // namespace keyfile

void buildTopLevelKey(IFileIOStream *out, IKeyIndexSet *parts, unsigned partitionFields)
{
    using namespace keyfile;
    IKeyIndex *first = parts->count() ? parts->queryKey(0) : nullptr;
    REQUIRE(first);
    Owned<IPropertyTree> metadata(first->getMetadata());
    FileTail layout{};
    layout.keyedSize = first->keyedSize();
    layout.isTopLevel = true;
    if (partitionFields) {
        layout.partitions = parts->count();
        layout.partitionBytes = uint16_t(sizeOfFields(*metadata, partitionFields, layout.keyedSize));
    }
    Owned<IKeyBuilder> builder(
        createBuilder(out, KBFtrailer, first->nodeSize(), layout, layout.keyedSize, nullptr, nullptr, true));
    if (!partitionFields)
        addRanges(*builder, *parts, layout.keyedSize);
    builder->finish(metadata.get(), nullptr, layout.keyedSize, 0);
}

// Gives numbers from 1 to numParts, which must not be 0: a hash of 10 with 4 parts gives 3.
unsigned keyPartition(const void *row, size32_t length, unsigned numParts)
{
    return 1 + unsigned(hashBytes64(length, row, 0) % numParts);
}
