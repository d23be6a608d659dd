#pragma once

// Helpers that write files and indexes.

#include "platform/runtime/activities/flags.h"
#include "platform/runtime/helperbase.h"
#include "platform/runtime/transform.h"
#include "platform/runtime/xmlwriter.h"

struct IHVundDiskWriteArg : IHVundArg // diskwrite, spillwrite, memoryspillwrite
{
    virtual unsigned getFlags() { return 0; }
    virtual char *getFileName() RTL_NEEDED;
    virtual int getSequence() { return -1; }
    virtual IOutputMetaData *queryDiskRecordSize() { return rtlDiskForm(queryOutputMeta()); }
    virtual unsigned getFormatCrc() { return rtlFormatCrc(queryDiskRecordSize()); }
    // null for a format without a layout
    virtual const char *queryRecordOXT() { return rtlLayoutText(queryDiskRecordSize()); }
    virtual unsigned getTempUsageCount() { return 0; }
    virtual const char *getCluster(unsigned i) { return nullptr; }
    virtual unsigned getExpiryDays() { return 0; }
    // the caller zeroes and frees it
    virtual void getEncryptKey(size32_t &len, void *&key)
    {
        len = 0;
        key = nullptr;
    }
    virtual void getUpdateCRCs(unsigned &oxtCRC, uint64_t &totalCRC)
    {
        oxtCRC = 0;
        totalCRC = 0;
    }
};

struct IHVundCsvWriteExtra // rows as CSV: files and pipes
{
    virtual ICsvParameters *queryCsvParameters() { return &defaultCsvParameters; }
    virtual void writeRow(const byte *row, ICsvFieldWriter &) RTL_NEEDED;
};

struct IHVundXmlWriteExtra // rows as XML or JSON
{
    virtual char *getRowPath() { return nullptr; }
    virtual char *getHeader() { return nullptr; }
    virtual char *getFooter() { return nullptr; } // none: "Row", "<Dataset>\n", "</Dataset>"
    virtual unsigned getXmlFlags() { return 0; }
    virtual void writeRow(const byte *row, IXmlWriter &) RTL_NEEDED; // meta->toXML
};

struct IHVundCsvWriteArg : IHVundDiskWriteArg, IHVundCsvWriteExtra // csvwrite
{
    void writeRow(const byte *row, ICsvFieldWriter &out) override { rtlWriteCsvFields(queryOutputMeta(), row, out); }
};

struct IHVundXmlWriteArg : IHVundDiskWriteArg, IHVundXmlWriteExtra // xmlwrite, jsonwrite
{
    void writeRow(const byte *row, IXmlWriter &out) override { rtlNeedMeta(queryOutputMeta()).toXML(row, out); }
};

struct IVundBlobCreator // gives the blob's id
{
    virtual uint64_t createBlob(size32_t size, const void *data) = 0;
};

struct VundBloomFilter // bit i = field i
{
    uint64_t fieldMask;
    uint64_t rowLimit;
    double probability;
};

struct IHVundIndexWriteArg : IHVundArg // indexwrite; the names that disk writes have
{
    virtual unsigned getFlags() { return 0; }
    virtual char *getFileName() RTL_NEEDED;
    virtual int getSequence() { return -1; }
    // keyed fields, payload:, ..., bigunsigned8 fpos @fileposition
    virtual IOutputMetaData *queryDiskRecordSize() RTL_NEEDED;
    virtual unsigned getFormatCrc() { return rtlFormatCrc(queryDiskRecordSize()); }
    virtual const char *queryRecordOXT() { return rtlLayoutText(queryDiskRecordSize()); }
    // the key row WITHOUT the trailing position
    virtual size32_t transform(ARowBuilder &, const void *row, IVundBlobCreator *, uint64_t &filePosition) RTL_NEEDED;
    // NotFound = not given: the whole record
    virtual unsigned getKeyedSize() { return rtlKeyedSize(queryDiskRecordSize()); }
    virtual unsigned getMaxKeySize() { return 0x7fff; }                           // VIWmaxlength
    virtual const VundBloomFilter *const *queryBloomFilters() { return nullptr; } // the list ends in null
    virtual bool getIndexLayout(size32_t &len, void *&layout)
    {
        len = 0;
        layout = nullptr;
        return false;
    }
    // user metadata: "_nodeSize", "_noSeek", "_useTrailingHeader"
    virtual bool getIndexMeta(unsigned i, char *&name, char *&value) { return false; }
    virtual const char *getCluster(unsigned i) { return nullptr; }
    virtual unsigned getExpiryDays() { return 0; }
    virtual void getUpdateCRCs(unsigned &oxtCRC, uint64_t &totalCRC)
    {
        oxtCRC = 0;
        totalCRC = 0;
    }
};
