// Writes and reads rows of a layout as bytes. A row without datasets is written as it is, and a dataset as a block of
// rows.

#include "platform/runtime/rowserializer.h"
#include "platform/core/error.h"
#include "platform/runtime/codecontext.h"
#include "platform/runtime/datasetbuilder.h"
#include "platform/runtime/recordmeta.h"
#include "platform/runtime/rowbuilder.h"
#include <algorithm>

namespace {

// ---- Writing ---------------------------------------------------------------------------------------------------

void writeRow(const RtlRecord &record, IRowSerializerTarget &out, const byte *row)
{
    // Without datasets there is no pointer in the row, so its memory can be written in one piece.
    if (!record.hasDatasets()) {
        out.write(record.getRecordSize(row), row);
        return;
    }
    RtlDynRow view(record, row);
    // Everything before `written` has been dealt with. For a 4-byte number, a dataset and an
    // 8-byte number, the output is 4 bytes, a block and 8 bytes.
    const byte *written = row;
    for (unsigned i = 0; i < record.countFields(); i++) {
        if (record.typeOf(i).kind != RtlTypeKind::dataset)
            continue;
        const byte *value = view.queryField(i);
        // The two are equal if the row starts with a dataset or if two datasets follow each other.
        if (value != written)
            out.write(size32_t(value - written), written);
        // Steps over the count and the pointer in the field. A pointer means nothing outside this
        // process, so the reader builds both anew from the block.
        written = value + record.typeOf(i).size;

        const RtlRecord &child = *record.typeOf(i).child->queryTypeInfo();
        size32_t count;
        const byte **rows = view.queryRows(i, count);
        size32_t block = out.beginBlock();
        // Null rows leave no trace in the block, so the count after reading can be smaller than
        // `count` here.
        for (size32_t r = 0; r < count; r++)
            if (rows[r])
                writeRow(child, out, rows[r]);
        out.endBlock(block);
    }
    const byte *end = row + record.getRecordSize(row);
    if (end != written)
        out.write(size32_t(end - written), written);
}

class RecordSerializer : public CInterfaceOf<IOutputRowSerializer>
{
public:
    explicit RecordSerializer(CRecordMeta &m) : meta(&m) {}
    void serialize(IRowSerializerTarget &out, const byte *row) override { writeRow(meta->queryRecord(), out, row); }

private:
    Linked<CRecordMeta> meta;
};

// ---- Reading ---------------------------------------------------------------------------------------------------

// The allocators of child rows, one for each dataset field of each level.
struct ChildAllocators
{
    Owned<IEngineRowAllocator> allocator;
    // One entry for each dataset field of the child format, in field order. Empty if the child
    // rows have no datasets.
    std::vector<ChildAllocators> children;
};

// Calls itself for the child formats. The order of the result matters: `readFields` takes the
// entries one after another as it meets dataset fields.
std::vector<ChildAllocators> getChildAllocators(const RtlRecord &record, ICodeContext &context, unsigned activityId)
{
    std::vector<ChildAllocators> all;
    for (unsigned i = 0; i < record.countFields(); i++) {
        if (record.typeOf(i).kind != RtlTypeKind::dataset)
            continue;
        IOutputMetaData *child = record.typeOf(i).child.get();
        // The reference stays valid during the recursive call, which fills a vector of its own.
        ChildAllocators &added = all.emplace_back();
        added.allocator.take(context.getRowAllocator(child, activityId));
        added.children = getChildAllocators(*child->queryTypeInfo(), context, activityId);
    }
    return all;
}

// Reads one row, whose size becomes known as its data arrives. Child rows get readers of their
// own, which share the source.
class RowReader
{
public:
    RowReader(const RtlRecord &record, ARowBuilder &out, IRowDeserializerSource &in) : record(record), out(out), in(in)
    {
    }
    ~RowReader() // an unfinished row is released with all that was read
    {
        for (const auto &[count, rows] : owned)
            rtlReleaseRowset(count, rows);
    }

    size32_t read(const std::vector<ChildAllocators> *children)
    {
        out.row(); // makes a row without a given size, as the size is not known yet
        if (record.hasDatasets())
            readFields(children);
        else
            readFlat();
        // From here on the row owns its child rows, and the destructor has nothing left to
        // release.
        owned.clear();
        return size;
    }

private:
    // The length may be wrong. So memory is only allocated as data arrives.
    void readBytes(size32_t length)
    {
        constexpr size32_t step = 64 << 10;
        while (length) {
            // A part is at most 64 KiB or as much as was read already, so the row at most doubles.
            // From size 0, a length of 200 KiB is read as 64, 64 and 72 KiB.
            size32_t part = std::min(length, std::max(step, size));
            // Added in 64 bits, as a wrong length could make a 32-bit sum wrap round and pass the
            // test.
            if (uint64_t(size) + part > NotFound)
                rtlThrowFieldOverflow(NotFound, size, "row");
            byte *row = out.need(size + part, "row");
            in.read(part, row + size);
            size += part;
            length -= part;
        }
    }
    // Reads a part of fixed size, which ends with the length of the data that follows.
    void readVariable(size32_t fixed)
    {
        readBytes(fixed);
        uint32_t length;
        // The header of a field may have more than the length, but the length is in its last four
        // bytes, just before the data.
        memcpy(&length, out.row() + size - 4, 4);
        readBytes(length);
    }
    void readFlat()
    {
        for (const RtlRecord::Variable &variable : record.queryVariables())
            readVariable(variable.delta + variable.header);
        readBytes(record.queryTail());
    }
    // Handles the fields singly, as datasets are stored differently from how they are in memory.
    // Neighbouring fields of fixed size are added up in `fixed` and read at once: numbers of 4 and
    // 8 bytes before a text with a 4-byte header give one read of 16.
    void readFields(const std::vector<ChildAllocators> *children)
    {
        size32_t fixed = 0;
        size_t dataset = 0;
        for (unsigned i = 0; i < record.countFields(); i++) {
            const RtlFieldType &type = record.typeOf(i);
            if (type.kind == RtlTypeKind::dataset) {
                // The bytes before the dataset come first in the source, so they must be read
                // before its block is opened.
                readBytes(fixed);
                fixed = 0;
                readRows(type, children ? &(*children)[dataset++] : nullptr);
            } else if (type.size) {
                fixed += type.size;
            } else {
                readVariable(fixed + type.headerSize);
                fixed = 0;
            }
        }
        readBytes(fixed);
    }
    void readRows(const RtlFieldType &type, const ChildAllocators *given)
    {
        IEngineRowAllocator *allocator = given ? given->allocator.get() : nullptr;
        Owned<IEngineRowAllocator> asked;
        if (!allocator) {
            if (!out.queryAllocator())
                throwUnexpected("child rows for a builder without an allocator");
            asked.take(out.queryAllocator()->getChildAllocator(type.child.get()));
            allocator = asked.get();
        }
        RtlLinkedDatasetBuilder rows(allocator);
        in.beginBlock();
        // The block holds no count, so its end decides how many rows there are.
        while (!in.atBlockEnd()) {
            RtlDynamicRowBuilder builder(allocator);
            size32_t rowSize =
                RowReader(*type.child->queryTypeInfo(), builder, in).read(given ? &given->children : nullptr);
            rows.append(builder.finish(rowSize));
        }
        in.endBlock();

        size32_t count = rows.count();
        // Growing the row can fail, so this is done before the set gets a link for the row.
        byte *value = out.need(size + type.size, "row") + size;
        // Noted before it is linked: if the vector cannot grow, there is no link yet that would be
        // lost.
        owned.emplace_back(count, rows.queryRows());
        const byte **set = rows.linkRows();
        memcpy(value, &count, 4);
        memcpy(value + 4, &set, 8);
        size += type.size;
    }

    const RtlRecord &record;
    ARowBuilder &out;
    IRowDeserializerSource &in;
    size32_t size = 0;
    // The sets already linked for the unfinished row, with their counts.
    std::vector<std::pair<size32_t, const byte **>> owned;
};

class RecordDeserializer : public CInterfaceOf<IOutputRowDeserializer>
{
public:
    RecordDeserializer(CRecordMeta &m, ICodeContext *context, unsigned activityId) : meta(&m)
    {
        if (context && m.queryRecord().hasDatasets()) {
            children = getChildAllocators(m.queryRecord(), *context, activityId);
            // Tells apart "no context", where the reader has to ask the builder for allocators,
            // from allocators found here.
            hasChildren = true;
        }
    }
    size32_t deserialize(ARowBuilder &out, IRowDeserializerSource &in) override
    {
        const RtlRecord &record = meta->queryRecord();
        // A dataset field has a fixed size in memory but not in the source, so a fixed size alone
        // does not allow the direct read.
        if (size32_t fixed = record.getFixedSize(); fixed && !record.hasDatasets()) {
            in.read(fixed, out.need(fixed, "row"));
            return fixed;
        }
        return RowReader(record, out, in).read(hasChildren ? &children : nullptr);
    }

private:
    Linked<CRecordMeta> meta;
    std::vector<ChildAllocators> children;
    bool hasChildren = false;
};

// ---- Finding the end of a stored row ---------------------------------------------------------------------------

class RecordPrefetcher : public CInterfaceOf<ISourceRowPrefetcher>
{
public:
    explicit RecordPrefetcher(CRecordMeta &m) : meta(&m) {}
    void readAhead(CVundContiguousRowBuffer &in) override
    {
        const RtlRecord &record = meta->queryRecord();
        for (const RtlRecord::Variable &variable : record.queryVariables()) {
            // Stops just before the length, which is read next. For an 8-byte number and a text
            // with a 4-byte header, this skips 8 + 4 - 4 = 8 bytes.
            in.skip(variable.delta + variable.header - 4);
            in.skip(in.readLength());
        }
        in.skip(record.queryTail());
    }

private:
    Linked<CRecordMeta> meta;
};

} // namespace

IOutputRowSerializer *createRecordSerializer(CRecordMeta &meta) { return new RecordSerializer(meta); }
IOutputRowDeserializer *createRecordDeserializer(CRecordMeta &meta, ICodeContext *context, unsigned activityId)
{
    return new RecordDeserializer(meta, context, activityId);
}
ISourceRowPrefetcher *createRecordPrefetcher(CRecordMeta &diskForm) { return new RecordPrefetcher(diskForm); }
