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
    // Returns null if the format has no layout.
    virtual const char *queryRecordOXT() { return rtlLayoutText(queryDiskRecordSize()); }
    virtual unsigned getTempUsageCount() { return 0; }
    virtual const char *getCluster(unsigned i) { return nullptr; }
    virtual unsigned getExpiryDays() { return 0; }
    // The caller clears and frees the key.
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

struct IHVundCsvWriteExtra // for files and pipes that get rows as CSV
{
    virtual ICsvParameters *queryCsvParameters() { return &defaultCsvParameters; }
    virtual void writeRow(const byte *row, ICsvFieldWriter &) RTL_NEEDED;
};

struct IHVundXmlWriteExtra // for files and pipes that get rows as XML or JSON
{
    virtual char *getRowPath() { return nullptr; }
    virtual char *getHeader() { return nullptr; }
    virtual char *getFooter() { return nullptr; } // if these three return null: "Row", "<Dataset>\n", "</Dataset>"
    virtual unsigned getXmlFlags() { return 0; }
    virtual void writeRow(const byte *row, IXmlWriter &) RTL_NEEDED; // usually calls toXML of the format
};

struct IHVundCsvWriteArg : IHVundDiskWriteArg, IHVundCsvWriteExtra // csvwrite
{
    void writeRow(const byte *row, ICsvFieldWriter &out) override { rtlWriteCsvFields(queryOutputMeta(), row, out); }
};

struct IHVundXmlWriteArg : IHVundDiskWriteArg, IHVundXmlWriteExtra // xmlwrite, jsonwrite
{
    void writeRow(const byte *row, IXmlWriter &out) override { rtlNeedMeta(queryOutputMeta()).toXML(row, out); }
};

struct IVundBlobCreator // returns the id of the blob
{
    virtual uint64_t createBlob(size32_t size, const void *data) = 0;
};

struct VundBloomFilter // bit i stands for field i
{
    uint64_t fieldMask;
    uint64_t rowLimit;
    double probability;
};

struct IHVundIndexWriteArg : IHVundArg // indexwrite; operations that disk writes also have keep their names
{
    virtual unsigned getFlags() { return 0; }
    virtual char *getFileName() RTL_NEEDED;
    virtual int getSequence() { return -1; }
    // Returns a layout such as: keyed fields, payload:, other fields, bigunsigned8 fpos @fileposition
    virtual IOutputMetaData *queryDiskRecordSize() RTL_NEEDED;
    virtual unsigned getFormatCrc() { return rtlFormatCrc(queryDiskRecordSize()); }
    virtual const char *queryRecordOXT() { return rtlLayoutText(queryDiskRecordSize()); }
    // Writes the index row WITHOUT the file position at its end.
    virtual size32_t transform(ARowBuilder &, const void *row, IVundBlobCreator *, uint64_t &filePosition) RTL_NEEDED;
    // Returns the size of the keyed fields. NotFound: the whole record is the key.
    virtual unsigned getKeyedSize() { return rtlKeyedSize(queryDiskRecordSize()); }
    virtual unsigned getMaxKeySize() { return 0x7fff; }                           // used with VIWmaxlength
    virtual const VundBloomFilter *const *queryBloomFilters() { return nullptr; } // null ends the list
    virtual bool getIndexLayout(size32_t &len, void *&layout)
    {
        len = 0;
        layout = nullptr;
        return false;
    }
    // Returns metadata, also "_nodeSize", "_noSeek" and "_useTrailingHeader". False ends the list.
    virtual bool getIndexMeta(unsigned i, char *&name, char *&value) { return false; }
    virtual const char *getCluster(unsigned i) { return nullptr; }
    virtual unsigned getExpiryDays() { return 0; }
    virtual void getUpdateCRCs(unsigned &oxtCRC, uint64_t &totalCRC)
    {
        oxtCRC = 0;
        totalCRC = 0;
    }
};
