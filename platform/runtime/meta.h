#pragma once

// Row formats: how large a row is, what it owns, how it is written out and read back.
//
// A format is made from a layout text, "unsigned4 id; string name; dataset{real8 x} points"; the same text is stored
// with files and sent to agents. layout.h describes the text.

#include "platform/core/error.h"
#include "platform/core/refcount.h"
#include "platform/core/types.h"

class ARowBuilder;
class MemoryBuffer;
class RtlRecord;
struct ICodeContext;
struct IOutputRowDeserializer;
struct IOutputRowSerializer;
struct ISourceRowPrefetcher;
struct IXmlWriter;

enum : unsigned
{
    MDFgrouped = 1,
    MDFhasxml = 2,
    MDFneeddestruct = 4,     // rows own something: `destruct` runs at their last release
    MDFneedserializedisk = 8 // rows cannot be sent or stored as their bytes
};

struct IRecordSize : IInterface
{
    virtual size32_t getRecordSize(const void *row) = 0; // null row: initial size, enough for a default row
    virtual size32_t getMinRecordSize() const = 0;
    virtual size32_t getFixedSize() const = 0; // 0 = variable
};
// The same records, each `extra` bytes longer (the end-of-group byte of stored rows)
IRecordSize *createPaddedRecordSize(IRecordSize *, size32_t extra);

struct IRowsetVisitor
{
    virtual void onRowset(size32_t count, const byte **rows) = 0;
};

struct IOutputMetaData : IRecordSize // immutable, used by any thread
{
    virtual unsigned getVersion() const { return 2; }
    virtual unsigned getMetaFlags() = 0;
    virtual const RtlRecord *queryTypeInfo() const { return nullptr; } // null: an engine-made format without a layout
    virtual const RtlRecord &queryRecordAccessor(bool expand) const { throwUnexpectedCall("queryRecordAccessor"); }
    virtual void toXML(const byte *row, IXmlWriter &out) {}
    virtual void destruct(byte *row) {} // releases what the row owns
    virtual void process(const byte *row, class IFieldProcessor &, const char *parent) {}
    virtual void walkIndirectMembers(const byte *row, IRowsetVisitor &) {} // each row set that the row owns
    // New references; the context may be null.
    virtual IOutputRowSerializer *createDiskSerializer(ICodeContext *, unsigned activityId) { return nullptr; }
    virtual IOutputRowDeserializer *createDiskDeserializer(ICodeContext *, unsigned activityId) { return nullptr; }
    virtual IOutputRowSerializer *createInternalSerializer(ICodeContext *c, unsigned id)
    {
        return createDiskSerializer(c, id);
    }
    virtual IOutputRowDeserializer *createInternalDeserializer(ICodeContext *c, unsigned id)
    {
        return createDiskDeserializer(c, id);
    }
    virtual ISourceRowPrefetcher *createDiskPrefetcher() { return nullptr; }
    virtual IOutputMetaData *querySerializedDiskMeta() { return this; } // the disk form; itself when rows own nothing
    virtual IOutputMetaData *queryChildMeta(unsigned i) { return nullptr; } // format of the i-th dataset field

    bool isGrouped() { return getMetaFlags() & MDFgrouped; }
    bool hasXML() { return getMetaFlags() & MDFhasxml; }
};

// A new format from a layout text. Fails with "Record layout: ..." on a bad one. Also for static objects.
IOutputMetaData *createRecordMeta(const char *layout, bool grouped = false);

IOutputMetaData *rtlDiskForm(IOutputMetaData *); // borrowed; null stays null
unsigned rtlFormatCrc(IOutputMetaData *);        // of the canonical layout text, never 0; without a layout 0
const char *rtlLayoutText(IOutputMetaData *);    // borrowed; null without a layout
unsigned rtlKeyedSize(IOutputMetaData *);        // bytes before "payload:", NotFound without one
IOutputMetaData &rtlNeedMeta(IOutputMetaData *); // the same format; 1413 when a helper gave none

bool dumpTypeInfo(MemoryBuffer &out, const RtlRecord *); // layout text; null: false, nothing written
IOutputMetaData *createTypeInfoOutputMetaData(MemoryBuffer &in, bool isGrouped); // reads it back, at most 1 MiB

// Base of engine formats of one fixed structure
class CFixedRowMeta : public CInterfaceOf<IOutputMetaData>
{
public:
    explicit CFixedRowMeta(size32_t size, unsigned flags = 0) : size(size), flags(flags) {}
    size32_t getRecordSize(const void *) override { return size; }
    size32_t getMinRecordSize() const override { return size; }
    size32_t getFixedSize() const override { return size; }
    unsigned getMetaFlags() override { return flags; }

private:
    size32_t size;
    unsigned flags;
};

// Keeps the sizes and flags of a borrowed format. May be empty: sizes 0, flags false.
class BorrowedOutputMetaData
{
public:
    BorrowedOutputMetaData(IOutputMetaData *m = nullptr) { set(m); }
    void set(IOutputMetaData *);

    operator IOutputMetaData *() const { return meta; }
    IOutputMetaData *queryMeta() const { return meta; }
    size32_t getFixedSize() const { return fixedSize; }
    size32_t getInitialSize() const { return initialSize; }
    size32_t getMinRecordSize() const { return minSize; }
    bool isFixedSize() const { return fixedSize != 0; }
    size32_t getRecordSize(const void *row) const
    {
        return fixedSize ? fixedSize : meta ? meta->getRecordSize(row) : 0;
    }
    unsigned getMetaFlags() const { return flags; }
    bool isGrouped() const { return flags & MDFgrouped; }
    bool hasXML() const { return flags & MDFhasxml; }

private:
    IOutputMetaData *meta;
    size32_t fixedSize, initialSize, minSize;
    unsigned flags;
};

// The same with a link to the format.
class CachedOutputMetaData : public BorrowedOutputMetaData
{
public:
    CachedOutputMetaData(IOutputMetaData *m = nullptr) : BorrowedOutputMetaData(m), kept(m) {}
    void set(IOutputMetaData *m)
    {
        BorrowedOutputMetaData::set(m);
        kept.set(m);
    }
    void clear() { set(nullptr); }

private:
    Linked<IOutputMetaData> kept;
};
