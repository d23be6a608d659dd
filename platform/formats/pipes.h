#pragma once

// Sends rows to programs and reads rows from them. The pipe flags select CSV, XML or the disk form of rows.

#include "platform/core/buffer.h"

class IPipeProcess;
struct ICsvToRowTransformer;
struct IEngineRowAllocator;
struct IHVundCsvWriteExtra;
struct IHVundXmlWriteExtra;
struct IOutputRowDeserializer;
struct IOutputRowSerializer;
struct IXmlToRowTransformer;

class IReadRowStream : public IInterface
{
public:
    virtual void attach(ISimpleReadStream *in) = 0; // links the stream; null detaches the current one
    virtual bool eos() = 0;                         // reads ahead, because rows that the transform skips do not count
    virtual const void *nextRow() = 0;              // returns null only at the end
};
/// Borrows everything except the path, which it copies. A null path means "/Dataset/Row", or "Row" if there is no root.
IReadRowStream *createReadRowStream(IEngineRowAllocator *allocator, IOutputRowDeserializer *deserializer,
                                    IXmlToRowTransformer *xml, ICsvToRowTransformer *csv, const char *xmlIteratorPath,
                                    unsigned pipeFlags);

class IPipeWriteXformHelper : public IInterface
{
public:
    virtual void ready() = 0; // call it before each run
    virtual void writeHeader(IPipeProcess *to) = 0;
    virtual void writeRow(const void *row, IPipeProcess *to) = 0; // borrows the row
    virtual void writeFooter(IPipeProcess *to) = 0;
};
IPipeWriteXformHelper *createPipeWriteXformHelper(unsigned pipeFlags, IHVundXmlWriteExtra *xml,
                                                  IHVundCsvWriteExtra *csv, IOutputRowSerializer *serializer);
