// The reply to one request, as the engine writes it: results by their sequence numbers, and sections behind them.
#pragma once

#include "platform/runtime/basics.h"
#include "platform/tree/tree.h"
#include "platform/web/httphelper.h"

class FlushingStringBuffer;
class IContextLogger;
class IQuirnContextLogger;
class SafeSocket;
struct ISetToXmlTransformer;
struct IXmlWriter;

/// How a request wants its reply. Numbers that plug-ins and stored settings know.
enum ProtocolFlags : unsigned
{
    ProtocolFlag_Blocked = 0x1,       // results as named blocks
    ProtocolFlag_Trim = 0x2,          // texts without trailing blanks
    ProtocolFlag_Native = 0x10000,    // not HTTP
    ProtocolFlag_NativeRaw = 0x20000, // the rows' own bytes
    ProtocolFlag_NativeCsv = 0x40000, // from the command line alone
    ProtocolFlag_NativeAscii = 0x80000,
    ProtocolFlag_Control = 0x100000, // no envelope around the reply
    ProtocolFlag_Member = 0x200000   // of an array, whose runs count into one logger
};

/// Several threads may write results of different sequences at once, one thread each.
class IZorvProtocolResultsWriter : public IInterface
{
public:
    /// Begins the dataset of a sequence, or goes on in it with `extend`. XML and JSON: a new writer for its rows, which
    /// has begun the array "Row"; the caller ends that and releases the writer before the response. Otherwise null, and
    /// rows go to the native writer: as their bytes when `appendRawData` is set, else as text. `xmlns` may be null.
    virtual IXmlWriter *addDataset(const char *name, unsigned sequence, const char *elementName, bool &appendRawData,
                                   unsigned writeFlags, bool extend, const char *xmlns) = 0;
    virtual void finalizeXmlRow(unsigned sequence) = 0; // after each row given to that writer

    virtual void setResultBool(const char *name, unsigned sequence, bool value) = 0;
    virtual void setResultData(const char *name, unsigned sequence, int len, const void *data) = 0;
    virtual void setResultDecimal(const char *name, unsigned sequence, int len, int precision, bool isSigned,
                                  const void *value) = 0;
    virtual void setResultInt(const char *name, unsigned sequence, int64_t value, unsigned size) = 0;
    virtual void setResultRaw(const char *name, unsigned sequence, int len, const void *data) = 0; // raw replies alone
    virtual void setResultReal(const char *name, unsigned sequence, double value) = 0;
    virtual void setResultSet(const char *name, unsigned sequence, bool isAll, size32_t len, const void *data,
                              ISetToXmlTransformer *transformer) = 0;
    virtual void setResultString(const char *name, unsigned sequence, int len, const char *text) = 0;
    virtual void setResultUInt(const char *name, unsigned sequence, uint64_t value, unsigned size) = 0;
    virtual void setResultUnicode(const char *name, unsigned sequence, int units, const UChar *text) = 0;
    virtual void setResultVarString(const char *name, unsigned sequence, const char *text) = 0;
    virtual void setResultVarUnicode(const char *name, unsigned sequence, const UChar *text) = 0;
};

class IZorvNativeProtocolResultsWriter : public IZorvProtocolResultsWriter
{
public:
    virtual void appendRawRow(unsigned sequence, unsigned len, const void *data) = 0;
    virtual void appendSimpleRow(unsigned sequence, const char *text) = 0;
    virtual void appendRaw(unsigned sequence, unsigned len, const void *data) = 0; // between rows
};

class IZorvProtocolResponse : public IInterface
{
public:
    virtual unsigned getFlags() const = 0;                             // ProtocolFlags
    virtual IZorvProtocolResultsWriter *queryZorvResultsSection() = 0; // borrowed
    /// A whole document behind the results; its markup may be the other one. Native replies have none.
    virtual void appendContent(TextMarkupFormat markup, const char *content, const char *name) = 0;
    /// The same through a new writer, which has to go before the response. Null name: the writer names what it writes.
    virtual IXmlWriter *writeAppendContent(const char *name) = 0;
    virtual void finalize(unsigned seqNo) = 0; // once, at the end; the member's number in an array of requests
    virtual bool checkConnection() = 0;        // the client is still there
    virtual void sendHeartBeat() = 0;
    virtual void flush() = 0; // no result goes on
    /// Somebody has seen that the client left. Costs nothing to ask.
    virtual bool isAbandoned() const { return false; }
};

class IZorvNativeProtocolResponse : public IZorvProtocolResponse
{
public:
    virtual SafeSocket *querySafeSocket() = 0; // borrowed; null for a request that came from no client
};

/// New reference. The client may be null; it, the logger and `httpHelper` outlive the response.
[[nodiscard]] IZorvProtocolResponse *createProtocolResponse(const char *queryName, SafeSocket *client,
                                                            const HttpHelper &httpHelper, const IContextLogger &logctx,
                                                            unsigned protocolFlags, PTreeReaderOptions xmlReadFlags);
