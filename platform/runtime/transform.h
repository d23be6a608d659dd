#pragma once

// From text to rows and back: what parsers hand to a query's transforms.

#include "platform/core/error.h"
#include "platform/core/refcount.h"
#include "platform/core/types.h"
#include <string_view>

class ARowBuilder;
class StringBuffer;
struct IOutputMetaData;
struct IXmlWriter;

// What a stored row does not hold; also fills virtual fields. Not counted.
struct IVundDiskCallback
{
    virtual uint64_t getFilePosition(const void *row) = 0;
    virtual uint64_t getLocalFilePosition(const void *row) = 0;
    virtual const char *queryLogicalFilename(const void *row) = 0;
    virtual const byte *lookupBlob(uint64_t id) = 0;
};
class UnexpectedVirtualFieldCallback : public IVundDiskCallback // where no virtual field can occur
{
public:
    uint64_t getFilePosition(const void *) override { throwUnexpectedCall("getFilePosition"); }
    uint64_t getLocalFilePosition(const void *) override { throwUnexpectedCall("getLocalFilePosition"); }
    const char *queryLogicalFilename(const void *) override { throwUnexpectedCall("queryLogicalFilename"); }
    const byte *lookupBlob(uint64_t) override { throwUnexpectedCall("lookupBlob"); }
};
class FetchVirtualFieldCallback : public UnexpectedVirtualFieldCallback // both positions are the one fetched from
{
public:
    explicit FetchVirtualFieldCallback(uint64_t filePosition) : position(filePosition) {}
    uint64_t getFilePosition(const void *) override { return position; }
    uint64_t getLocalFilePosition(const void *) override { return position; }

private:
    uint64_t position;
};
struct IVundIndexCallback
{
    virtual const byte *lookupBlob(uint64_t id) = 0; // valid until the row is finished
};
constexpr uint64_t LocalPositionFlag = 1ULL << 63; // local position: this bit, the part in bits 48-62, the offset below

// One selected XML element or JSON object. What it hands out is valid while it is linked.
struct IColumnProvider : IInterface
{
    virtual bool queryText(const char *path, std::string_view &text) = 0; // "a/b", "@x", "" = its own text; false =
                                                                          // absent
    virtual bool queryContents(const char *path, std::string_view &markup) = 0;        // the inside as it was written
    virtual unsigned count(const char *path) = 0;                                      // a last step "*": any element
    [[nodiscard]] virtual IColumnProvider *getChild(const char *path, unsigned i) = 0; // new reference
    // Holds elements where a text is wanted, which is a client's mistake. Files may have more in them than is read.
    virtual bool isObject(const char *path) { return false; }
};
struct IXmlToRowTransformer : IInterface
{
    virtual size32_t transform(ARowBuilder &, IColumnProvider *, IVundDiskCallback *) = 0;
};

struct ICsvParameters // an index past the end: null
{
    virtual bool queryEBCDIC() { return false; }
    virtual unsigned getHeaderLines() { return 0; }
    virtual unsigned getMaxRowSize() { return 10 << 20; }
    virtual const char *quoteAt(unsigned i) { return i ? nullptr : "\""; }
    virtual const char *separatorAt(unsigned i) { return i ? nullptr : ","; }
    virtual const char *terminatorAt(unsigned i) { return i == 0 ? "\n" : i == 1 ? "\r\n" : nullptr; }
    virtual const char *escapeAt(unsigned i) { return nullptr; }
    virtual char *getHeader() { return nullptr; }
    virtual char *getFooter() { return nullptr; }
};
extern ICsvParameters defaultCsvParameters;

struct ICsvToRowTransformer : IInterface // field i: lengths[i] bytes at data[i]
{
    virtual unsigned getMaxColumns() = 0;
    virtual ICsvParameters *queryCsvParameters() = 0;
    virtual size32_t transform(ARowBuilder &, const unsigned *lengths, const char *const *data) = 0;
};
struct ISetToXmlTransformer : IInterface
{
    virtual void toXML(bool isAll, unsigned len, const void *data, IXmlWriter &) = 0;
    virtual void toText(bool isAll, unsigned len, const void *data, StringBuffer &) = 0;
};
struct ICsvFieldWriter
{
    virtual void writeText(unsigned len, const char *utf8) = 0;
    virtual void writeInt(int64_t) = 0;
    virtual void writeUInt(uint64_t) = 0;
    virtual void writeReal(double) = 0;
    virtual void writeBool(bool) = 0;
    virtual void writeData(unsigned len, const void *) = 0; // hex
};

// Transformers from a layout. Texts too long for their field are cut.
//
// Element or member per field. The rows of a dataset are elements "field/Row", or several of the field's own name, as
// JSON's arrays give them; the items of a set "field/Item", or such elements. A text that is no number for a field of
// numbers is an error, as is one that has no hex digits for data; an empty one gives the default. Borrowed; null
// without a layout.
IXmlToRowTransformer *queryXmlTransformer(IOutputMetaData *);
// Column i gives field i; missing columns the default. Borrowed; null without a layout.
ICsvToRowTransformer *queryCsvTransformer(IOutputMetaData *);
ICsvToRowTransformer &rtlNeedCsvTransformer(IOutputMetaData *);      // the same; 1413 when there is none
ISetToXmlTransformer *createSetTransformer(const char *elementType); // "unsigned4"
void rtlWriteCsvFields(IOutputMetaData *, const byte *row, ICsvFieldWriter &);
