#pragma once

// Transforms of queries get parsed XML, JSON and CSV through these interfaces.

#include "platform/core/error.h"
#include "platform/core/refcount.h"
#include "platform/core/types.h"
#include <string_view>

class ARowBuilder;
class StringBuffer;
struct IOutputMetaData;
struct IXmlWriter;

// Returns what a stored row does not contain, and fills virtual fields. No reference count.
struct IVundDiskCallback
{
    virtual uint64_t getFilePosition(const void *row) = 0;
    virtual uint64_t getLocalFilePosition(const void *row) = 0;
    virtual const char *queryLogicalFilename(const void *row) = 0;
    virtual const byte *lookupBlob(uint64_t id) = 0;
};
class UnexpectedVirtualFieldCallback : public IVundDiskCallback // for rows that cannot have virtual fields
{
public:
    uint64_t getFilePosition(const void *) override { throwUnexpectedCall("getFilePosition"); }
    uint64_t getLocalFilePosition(const void *) override { throwUnexpectedCall("getLocalFilePosition"); }
    const char *queryLogicalFilename(const void *) override { throwUnexpectedCall("queryLogicalFilename"); }
    const byte *lookupBlob(uint64_t) override { throwUnexpectedCall("lookupBlob"); }
};
// Both positions are the one from which the row was fetched.
class FetchVirtualFieldCallback : public UnexpectedVirtualFieldCallback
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
// A local position has this bit, the number of the part in bits 48-62, and the offset below them.
constexpr uint64_t LocalPositionFlag = 1ULL << 63;

// One selected XML element or JSON object. What it returns is valid as long as it is referenced.
struct IColumnProvider : IInterface
{
    // "a/b", "@x", or "" for its own text; false: absent.
    virtual bool queryText(const char *path, std::string_view &text) = 0;
    // Returns the contents as they were written.
    virtual bool queryContents(const char *path, std::string_view &markup) = 0;
    virtual unsigned count(const char *path) = 0; // "*" as the last step counts all elements
    [[nodiscard]] virtual IColumnProvider *getChild(const char *path, unsigned i) = 0; // a new reference
    // Returns true if there are elements where a text is expected. The text would seem to be empty.
    virtual bool isObject(const char *path) { return false; }
};
struct IXmlToRowTransformer : IInterface
{
    virtual size32_t transform(ARowBuilder &, IColumnProvider *, IVundDiskCallback *) = 0;
};

struct ICsvParameters // an index after the last one returns null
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

struct ICsvToRowTransformer : IInterface // field i has lengths[i] bytes at data[i]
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
    virtual void writeData(unsigned len, const void *) = 0; // written in hex
};

// These return the transformers of a format with a layout. They cut texts that are too long for their field.
//
// XML and JSON: each field is read from the element or member of its name. The rows of a dataset are elements
// "field/Row", or several elements with the name of the field, which is how arrays in JSON are read. The items of a set
// are elements "field/Item", or again several elements with the field's name. It is an error if a numeric field gets a
// text that is not a number, or a data field something other than hex digits. An empty text gives the default. The
// result is borrowed; it is null for a format without a layout.
IXmlToRowTransformer *queryXmlTransformer(IOutputMetaData *);
// CSV: column i is read into field i, and missing columns give the default. The result is borrowed; it is null for a
// format without a layout.
ICsvToRowTransformer *queryCsvTransformer(IOutputMetaData *);
ICsvToRowTransformer &rtlNeedCsvTransformer(IOutputMetaData *);      // the same, but throws 1413 if there is none
ISetToXmlTransformer *createSetTransformer(const char *elementType); // takes a type such as "unsigned4"
void rtlWriteCsvFields(IOutputMetaData *, const byte *row, ICsvFieldWriter &);
