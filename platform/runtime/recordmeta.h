#pragma once

// The format that createRecordMeta returns. Only this library uses this header.

#include "platform/runtime/hints.h"
#include "platform/runtime/record.h"
#include "platform/runtime/transform.h"
#include <string>
#include <vector>

class CRecordMeta;
class JsonRecord;

// The transformers are members of their format. A reference to a transformer keeps the whole format alive.
class RecordXmlTransformer : public IXmlToRowTransformer
{
public:
    explicit RecordXmlTransformer(const CRecordMeta &meta) : meta(meta) {}
    void Link() const override;
    bool Release() const override;
    size32_t transform(ARowBuilder &, IColumnProvider *, IVundDiskCallback *) override;
    const CRecordMeta &queryFormat() const { return meta; }

private:
    const CRecordMeta &meta;
};
class RecordCsvTransformer : public ICsvToRowTransformer
{
public:
    explicit RecordCsvTransformer(const CRecordMeta &meta) : meta(meta) {}
    void Link() const override;
    bool Release() const override;
    unsigned getMaxColumns() override;
    ICsvParameters *queryCsvParameters() override { return &defaultCsvParameters; }
    size32_t transform(ARowBuilder &, const unsigned *lengths, const char *const *data) override;

private:
    const CRecordMeta &meta;
};

class CRecordMeta : public CInterfaceOf<IOutputMetaData, SharedRefCount>, public IStrictFormat
{
public:
    CRecordMeta(const char *layout, bool grouped);
    ~CRecordMeta() override;

    size32_t getRecordSize(const void *row) override { return row ? record.getRecordSize(row) : initialSize; }
    size32_t getMinRecordSize() const override { return record.getMinRecordSize(); }
    size32_t getFixedSize() const override { return record.getFixedSize(); }
    unsigned getMetaFlags() override { return flags; }
    const RtlRecord *queryTypeInfo() const override { return &record; }
    const RtlRecord &queryRecordAccessor(bool) const override { return record; }
    void toXML(const byte *row, IXmlWriter &out) override;
    void destruct(byte *row) override;
    void walkIndirectMembers(const byte *row, IRowsetVisitor &) override;
    IOutputRowSerializer *createDiskSerializer(ICodeContext *, unsigned activityId) override;
    IOutputRowDeserializer *createDiskDeserializer(ICodeContext *, unsigned activityId) override;
    ISourceRowPrefetcher *createDiskPrefetcher() override;
    IOutputMetaData *querySerializedDiskMeta() override { return diskForm ? diskForm.get() : this; }
    IOutputMetaData *queryChildMeta(unsigned i) override;
    void beStrict() override;

    const RtlRecord &queryRecord() const { return record; }
    bool isStrict() const { return refusesSlips; }
    // The name of a field in XML and JSON, with the elements that begin before it and end after it.
    struct MarkupName
    {
        std::vector<std::string> begins;
        std::string leaf;
        std::vector<std::string> ends;
        std::string path; // the whole name, with "/" between its parts
        std::string rowsPath, itemsPath, allPath;
    };
    const MarkupName &queryMarkupName(unsigned field) const { return markup[field]; }

    RecordXmlTransformer xmlTransformer{*this};
    RecordCsvTransformer csvTransformer{*this};

private:
    void nameMarkup();
    void writeFields(const byte *row, IXmlWriter &out) const;

    RtlRecord record;
    size32_t initialSize;
    unsigned flags;
    bool refusesSlips = false;
    Owned<IOutputMetaData> diskForm; // null: rows own nothing, so their disk form is the same
    std::vector<MarkupName> markup;
    std::unique_ptr<const JsonRecord> json; // null: JsonRecord does not support such records
    std::vector<unsigned> datasets;         // fields that own row sets
};

// Writes the items of a set as elements "Item".
void writeXmlItems(const RtlFieldType &element, bool isAll, size32_t length, const byte *items, IXmlWriter &);

// Writes the contents of the element for a set or dataset field.
void writeXmlContents(const RtlFieldType &, const byte *value, IXmlWriter &);

// Returns null for a format without a layout.
CRecordMeta *queryRecordMeta(IOutputMetaData *);
const CRecordMeta &queryRecordMeta(const RtlRecord &);
