#pragma once

// A row format knows how large a row is, what it owns, and how it is written and read.
//
// A format is made from a layout text such as "unsigned4 id; string name; dataset{real8 x} points". The same text is
// stored with files and sent to agents. record.h describes it.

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
    MDFneeddestruct = 4,     // rows own something, so `destruct` is called when their last reference is released
    MDFneedserializedisk = 8 // the bytes of a row cannot be sent or stored as they are
};

struct IRecordSize : IInterface
{
    // Returns the size of a row. For null, this is the initial size of a new row, which is enough for a default row.
    virtual size32_t getRecordSize(const void *row) = 0;
    virtual size32_t getMinRecordSize() const = 0;
    virtual size32_t getFixedSize() const = 0; // 0: the size varies
};

struct IRowsetVisitor
{
    virtual void onRowset(size32_t count, const byte **rows) = 0;
};

struct IOutputMetaData : IRecordSize // immutable; any thread may use it
{
    virtual unsigned getVersion() const { return 2; }
    virtual unsigned getMetaFlags() = 0;
    virtual const RtlRecord *queryTypeInfo() const { return nullptr; } // null: a format of the engine, without a layout
    virtual const RtlRecord &queryRecordAccessor(bool expand) const { throwUnexpectedCall("queryRecordAccessor"); }
    virtual void toXML(const byte *row, IXmlWriter &out) {}
    virtual void destruct(byte *row) {} // releases what the row owns
    virtual void process(const byte *row, class IFieldProcessor &, const char *parent) {}
    // Calls the visitor for each row set that the row owns.
    virtual void walkIndirectMembers(const byte *row, IRowsetVisitor &) {}
    // These return new references. The context may be null.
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
    // The disk form; this format itself if rows own nothing.
    virtual IOutputMetaData *querySerializedDiskMeta() { return this; }
    virtual IOutputMetaData *queryChildMeta(unsigned i) { return nullptr; } // the format of the i-th dataset field

    bool isGrouped() { return getMetaFlags() & MDFgrouped; }
    bool hasXML() { return getMetaFlags() & MDFhasxml; }
};

// Returns a new format, made from a layout text. Throws "Record layout: ..." if the text is not valid. Static objects
// may call this, too.
IOutputMetaData *createRecordMeta(const char *layout, bool grouped = false);

IOutputMetaData *rtlDiskForm(IOutputMetaData *); // borrowed; null stays null
unsigned rtlFormatCrc(IOutputMetaData *); // a CRC of the canonical layout text, never 0; 0: the format has no layout
const char *rtlLayoutText(IOutputMetaData *);    // borrowed; null: the format has no layout
unsigned rtlKeyedSize(IOutputMetaData *);        // bytes before "payload:"; NotFound: the layout has none
IOutputMetaData &rtlNeedMeta(IOutputMetaData *); // returns the same format; throws 1413 if the helper gave none

// Writes the layout text; returns false, and writes nothing, for null.
bool dumpTypeInfo(MemoryBuffer &out, const RtlRecord *);
// Reads what dumpTypeInfo wrote, at most 1 MiB.
IOutputMetaData *createTypeInfoOutputMetaData(MemoryBuffer &in, bool isGrouped);

// The base of formats that the engine makes for one fixed structure.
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

// Keeps the sizes and flags of a borrowed format, so that they are quick to read. Without a format, sizes are 0 and
// flags are false.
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

// The same, but with a counted reference to the format.
class CachedOutputMetaData : public BorrowedOutputMetaData
{
public:
    CachedOutputMetaData(IOutputMetaData *m = nullptr) : BorrowedOutputMetaData(m), kept(m) {}
    void set(IOutputMetaData *m)
    {
        BorrowedOutputMetaData::set(m);
        kept.set(m);
    }

private:
    Linked<IOutputMetaData> kept;
};
