/*
 * Adapts a row format to rows whose data starts `offset` bytes later. The format object moves row
 * pointers behind the prefix and adds the prefix to sizes, and its create methods pass the same
 * offset to the objects that write, read or skip rows. These handle the prefix first and the
 * wrapped part second, so the bytes that one writes are laid out as the others expect.
 */
#pragma once

// Rows that begin with a prefix of opaque bytes. The prefix is passed on unchanged, and the wrapped format handles
// everything else.

#include "platform/runtime/meta.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/runtime/serialize.h"

class CPrefixedOutputMeta : public CInterfaceOf<IOutputMetaData>
{
public:
    CPrefixedOutputMeta(size32_t offset, IOutputMetaData *wrapped); // borrowed, must outlive this

    size32_t getRecordSize(const void *row) override
    {
        // Null has to stay null: with the offset added, it would look like a row to the wrapped
        // format.
        return offset + wrapped->getRecordSize(row ? behind(row) : nullptr);
    }
    size32_t getMinRecordSize() const override { return offset + wrapped->getMinRecordSize(); }
    // A wrapped size of 0 stays 0, or the prefix alone would pass for the size of the whole row.
    // With an offset of 8, a size of 20 becomes 28.
    size32_t getFixedSize() const override { return wrapped->getFixedSize() ? offset + wrapped->getFixedSize() : 0; }
    unsigned getVersion() const override { return wrapped->getVersion(); }
    unsigned getMetaFlags() override { return wrapped->getMetaFlags(); }
    const RtlRecord &queryRecordAccessor(bool) const override { throwUnimplemented("queryRecordAccessor"); }
    void toXML(const byte *row, IXmlWriter &out) override { wrapped->toXML(row + offset, out); }
    // The prefix is neither destroyed here nor shown to the visitor below, so it must not hold
    // references that need either.
    void destruct(byte *row) override { wrapped->destruct(row + offset); }
    void walkIndirectMembers(const byte *row, IRowsetVisitor &visitor) override
    {
        wrapped->walkIndirectMembers(row + offset, visitor);
    }
    IOutputRowSerializer *createDiskSerializer(ICodeContext *context, unsigned activityId) override;
    IOutputRowDeserializer *createDiskDeserializer(ICodeContext *context, unsigned activityId) override;
    IOutputRowSerializer *createInternalSerializer(ICodeContext *context, unsigned activityId) override;
    IOutputRowDeserializer *createInternalDeserializer(ICodeContext *context, unsigned activityId) override;
    ISourceRowPrefetcher *createDiskPrefetcher() override;
    // The result is borrowed, as no reference is added for the caller.
    IOutputMetaData *querySerializedDiskMeta() override { return diskForm ? diskForm.get() : this; }
    // Only the outer row has the prefix, so child formats are passed on as they are.
    IOutputMetaData *queryChildMeta(unsigned i) override { return wrapped->queryChildMeta(i); }

private:
    const byte *behind(const void *row) const { return static_cast<const byte *>(row) + offset; }

    const size32_t offset;
    IOutputMetaData *const wrapped;
    Owned<IOutputMetaData> diskForm; // null: the disk form is the same as this format
};

class CPrefixedRowSerializer : public CInterfaceOf<IOutputRowSerializer>
{
public:
    CPrefixedRowSerializer(size32_t offset, IOutputRowSerializer *taken) : offset(offset), wrapped(taken) {}
    void serialize(IRowSerializerTarget &out, const byte *row) override
    {
        out.write(offset, row);
        wrapped->serialize(out, row + offset);
    }

private:
    const size32_t offset;
    Owned<IOutputRowSerializer> wrapped;
};

class CPrefixedRowDeserializer : public CInterfaceOf<IOutputRowDeserializer>
{
public:
    CPrefixedRowDeserializer(size32_t offset, IOutputRowDeserializer *taken) : offset(offset), wrapped(taken) {}
    size32_t deserialize(ARowBuilder &out, IRowDeserializerSource &in) override;

private:
    const size32_t offset;
    Owned<IOutputRowDeserializer> wrapped;
};

// Moves the input past a row without building it. The wrapped prefetcher has to start exactly
// behind the prefix, because it may read lengths from the data to find the end.
class CPrefixedRowPrefetcher : public CInterfaceOf<ISourceRowPrefetcher>
{
public:
    CPrefixedRowPrefetcher(size32_t offset, ISourceRowPrefetcher *taken) : offset(offset), wrapped(taken) {}
    void readAhead(CVundContiguousRowBuffer &in) override
    {
        in.skip(offset);
        wrapped->readAhead(in);
    }

private:
    const size32_t offset;
    Owned<ISourceRowPrefetcher> wrapped;
};

/// Builds the wrapped row after the prefix of another builder's row.
class CPrefixedRowBuilder : public ARowBuilder
{
public:
    CPrefixedRowBuilder(size32_t offset, ARowBuilder &outer) : offset(offset), outer(outer) {}
    // Makes no row of its own but points into the outer one, so the pointer is valid only until
    // that row moves.
    byte *createSelf() override { return outer.row() + offset; }
    byte *ensureCapacity(size32_t required, const char *fieldName) override
    {
        // The wrapped format counts from behind the prefix: with an offset of 8, a request for 20
        // bytes asks the outer builder for 28.
        self = outer.ensureCapacity(offset + required, fieldName) + offset; // the outer row may have moved
        return self;
    }
    IEngineRowAllocator *queryAllocator() const override { return outer.queryAllocator(); }

private:
    const size32_t offset;
    // Holds the row that both builders write to, so it must outlive this.
    ARowBuilder &outer;
};
