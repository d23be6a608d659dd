#pragma once

// Helpers of pipes, web calls and embedded code.

#include "platform/runtime/activities/write.h"
#include "platform/threads/rowstream.h"

struct IHVundPipeReadArg : IHVundArg // piperead; binary disk form unless a flag says CSV or XML
{
    virtual char *getCommandLine() RTL_NEEDED;
    virtual unsigned getPipeFlags() { return 0; }
    virtual char *getIteratorPath() { return nullptr; } // null = "/Dataset/Row", no root: "Row"
    virtual IXmlToRowTransformer *queryXmlTransformer() { return ::queryXmlTransformer(queryOutputMeta()); }
    virtual ICsvToRowTransformer *queryCsvTransformer() { return ::queryCsvTransformer(queryOutputMeta()); }
};

struct IHVundPipeInputExtra // programs that are fed rows
{
    virtual bool recreateEachRow() { return false; }
    virtual char *getRowCommandLine(const void *row) RTL_NEEDED; // with recreateEachRow
    // needed when the flags say CSV or XML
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

// soap_rowaction, soap_datasetaction; read by the helper library's call helper; called from several threads
struct IHVundSoapActionArg : IHVundArg
{
    virtual char *getHosts() RTL_NEEDED;                   // URLs joined by "|": tried in turn
    virtual const char *queryService() { return nullptr; } // name of the request element
    // SCFget: HTTP GET, no body; SCFonfail: a failed call gives transformOnFail's row instead of ending the query
    virtual unsigned getCallFlags() { return 0; }
    // the request element's contents; HTTP calls: the JSON or XML body
    virtual void writeRequest(const byte *row /* null for a row call */, IXmlWriter &) {}
    virtual const char *querySoapAction() { return nullptr; }
    virtual const char *queryNamespace() { return nullptr; }
    virtual const char *queryAcceptType() { return nullptr; }
    // further HTTP headers, until false
    virtual bool getHeader(unsigned i, char *&name, char *&value) { return false; }
    virtual unsigned getTimeout() { return 300; } // s, of one try
    virtual unsigned getTimeLimit() { return 0; } // s, of the whole call; 0 = none
    virtual unsigned getRetries() { return 3; }
    virtual unsigned getParallelCalls() { return 1; } // at most 100 are made at once
};

struct IHVundSoapCallArg : IHVundSoapActionArg // soap_rowdataset, http_rowdataset, soap_datasetdataset
{
    virtual char *getResponsePath() RTL_NEEDED; // elements of the response that become rows
    virtual IXmlToRowTransformer *queryResponseTransformer() { return queryXmlTransformer(queryOutputMeta()); }
    virtual size32_t transformOnFail(ARowBuilder &, const void *row, IException *) { return 0; }
};

struct IHVundExternalArg : IHVundArg // externalsource, externalsink, externalprocess
{
    virtual void setInput(unsigned index, IRowStream *) {} // borrowed; may come twice with the same stream
    [[nodiscard]] virtual IRowStream *createOutput(IVundActivityContext *) RTL_NEEDED; // new reference
    virtual void execute(IVundActivityContext *) RTL_NEEDED;                           // sinks
};
