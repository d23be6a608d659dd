#pragma once

// Rows to and from programs: CSV, XML or rows in their disk form, as the pipe flags say.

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
    virtual void attach(ISimpleReadStream *in) = 0; // linked; null detaches
    virtual bool eos() = 0;                         // reads ahead: rows that the transform drops do not count
    virtual const void *nextRow() = 0;              // never null before the end
};
/// All borrowed but the path, which is copied; null: "/Dataset/Row", or "Row" when there is no root.
IReadRowStream *createReadRowStream(IEngineRowAllocator *allocator, IOutputRowDeserializer *deserializer,
                                    IXmlToRowTransformer *xml, ICsvToRowTransformer *csv, const char *xmlIteratorPath,
                                    unsigned pipeFlags);

class IPipeWriteXformHelper : public IInterface
{
public:
    virtual void ready() = 0; // before each run
    virtual void writeHeader(IPipeProcess *to) = 0;
    virtual void writeRow(const void *row, IPipeProcess *to) = 0; // borrows the row
    virtual void writeFooter(IPipeProcess *to) = 0;
};
IPipeWriteXformHelper *createPipeWriteXformHelper(unsigned pipeFlags, IHVundXmlWriteExtra *xml,
                                                  IHVundCsvWriteExtra *csv, IOutputRowSerializer *serializer);
