#pragma once

// Helpers of pipes, web calls and embedded code.

#include "platform/runtime/activities/write.h"
#include "platform/threads/rowstream.h"

struct IHVundPipeReadArg : IHVundArg // piperead; rows come in binary disk form unless a flag says CSV or XML
{
    virtual char *getCommandLine() RTL_NEEDED;
    virtual unsigned getPipeFlags() { return 0; }
    virtual char *getIteratorPath() { return nullptr; } // null: "/Dataset/Row", or "Row" without a root element
    virtual IXmlToRowTransformer *queryXmlTransformer() { return ::queryXmlTransformer(queryOutputMeta()); }
    virtual ICsvToRowTransformer *queryCsvTransformer() { return ::queryCsvTransformer(queryOutputMeta()); }
};

struct IHVundPipeInputExtra // for programs that read rows
{
    virtual bool recreateEachRow() { return false; }
    virtual char *getRowCommandLine(const void *row) RTL_NEEDED; // called with recreateEachRow
    // These are needed if the flags say CSV or XML.
    virtual IHVundCsvWriteExtra *queryCsvOutput() { return nullptr; }
    virtual IHVundXmlWriteExtra *queryXmlOutput() { return nullptr; }
};

struct IHVundPipeThroughArg : IHVundPipeReadArg, IHVundPipeInputExtra // pipethrough
{
};

struct IHVundPipeWriteArg : IHVundArg, IHVundPipeInputExtra // pipewrite
{
    virtual char *getCommandLine() RTL_NEEDED;
    virtual unsigned getPipeFlags() { return 0; }
    virtual int getSequence() { return -1; }
};

enum : unsigned
{
    SCFget = 1,
    SCFonfail = 2,
    SCFlogrequests = 4
};

// soap_rowaction, soap_datasetaction. The call helper of the helper library reads these. Several threads may call them.
struct IHVundSoapActionArg : IHVundArg
{
    virtual char *getHosts() RTL_NEEDED;                   // URLs joined by "|", which are tried in turn
    virtual const char *queryService() { return nullptr; } // name of the request element
    // SCFget sends an HTTP GET without a body. With SCFonfail, a failed call does not end the query, but returns the
    // row that transformOnFail makes.
    virtual unsigned getCallFlags() { return 0; }
    // Writes the contents of the request element. For HTTP calls, this is the JSON or XML body.
    virtual void writeRequest(const byte *row /* null for a row call */, IXmlWriter &) {}
    virtual const char *querySoapAction() { return nullptr; }
    virtual const char *queryNamespace() { return nullptr; }
    virtual const char *queryAcceptType() { return nullptr; }
    // Returns further HTTP headers; false ends the list.
    virtual bool getHeader(unsigned i, char *&name, char *&value) { return false; }
    virtual unsigned getTimeout() { return 300; } // seconds for each try
    virtual unsigned getTimeLimit() { return 0; } // seconds for the whole call; 0: no limit
    virtual unsigned getRetries() { return 3; }
    virtual unsigned getParallelCalls() { return 1; } // at most 100 calls are made at the same time
};

struct IHVundSoapCallArg : IHVundSoapActionArg // soap_rowdataset, http_rowdataset, soap_datasetdataset
{
    virtual char *getResponsePath() RTL_NEEDED; // elements of the response that become rows
    virtual IXmlToRowTransformer *queryResponseTransformer() { return queryXmlTransformer(queryOutputMeta()); }
    virtual size32_t transformOnFail(ARowBuilder &, const void *row, IException *) { return 0; }
};

struct IHVundExternalArg : IHVundArg // externalsource, externalsink, externalprocess
{
    virtual void setInput(unsigned index, IRowStream *) {} // borrowed; may be called twice with the same stream
    [[nodiscard]] virtual IRowStream *createOutput(IVundActivityContext *) RTL_NEEDED; // a new reference
    virtual void execute(IVundActivityContext *) RTL_NEEDED;                           // called for sinks
};
