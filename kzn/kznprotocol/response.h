// The reply to one request, as the engine writes it: results by their sequence numbers, and sections behind them.
#pragma once

#include "platform/runtime/basics.h"
#include "platform/tree/tree.h"
#include "platform/web/httphelper.h"

class FlushingStringBuffer;
class IContextLogger;
class IQuirnContextLogger;
class MemberTurns;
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
    ProtocolFlag_Member = 0x200000,  // of an array, whose runs count into one logger
    ProtocolFlag_NoStats = 0x400000  // statistics go to no workunit: the client may not send commands
};

/// Takes the rows of one output, which one thread at a time writes. Others may write into the same result meanwhile:
/// the rows of each output stay together.
class IZorvResultRows : public IInterface
{
public:
    /// First, and once. It begins the dataset, or with `extend` goes on in what the outputs before have written. XML
    /// and JSON: a new writer for the rows, which has begun the array "Row"; the caller ends that and releases the
    /// writer before these rows. Otherwise null, and rows go as their bytes when `appendRawData` is set, else as text.
    /// `xmlns` may be null.
    virtual IXmlWriter *addDataset(const char *name, const char *elementName, bool &appendRawData, unsigned writeFlags,
                                   bool extend, const char *xmlns) = 0;
    virtual void finalizeXmlRow() = 0; // after each row given to that writer
    virtual void appendRawRow(unsigned len, const void *data) = 0;
    virtual void appendSimpleRow(const char *text) = 0;
    virtual void appendRaw(unsigned len, const void *data) = 0; // between rows
    virtual void end() = 0;                                     // all are there
    /// They never come, or not all of them: what is there goes again, unless it has been sent.
    virtual void drop() noexcept = 0;
};

/// Any thread may write a result at any time.
class IZorvProtocolResultsWriter : public IInterface
{
public:
    /// New reference, to be released before the response. Outputs that write one result in the same graph stand in the
    /// order of their places there, whenever they write; those of one place, or without (0), in the order in which they
    /// begin. One with a place has to be known here before the graph runs, and to end or be dropped: what stands behind
    /// it waits for it.
    [[nodiscard]] virtual IZorvResultRows *createRows(unsigned sequence, unsigned place = 0) = 0;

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

    virtual void beginGraph() {} // for the calling thread's item of the workflow. One runs at a time
    /// That item runs again: what it has written goes, as far as it has not been sent.
    virtual void forgetItem(unsigned) {}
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

/// Whether the address asks for one result alone, which then has nothing around it.
bool wantsResultAlone(const HttpHelper &httpHelper);

/// New reference. The client may be null; it, the logger and `httpHelper` outlive the response. With `turns`, finalize
/// waits for the member's.
[[nodiscard]] IZorvProtocolResponse *createProtocolResponse(const char *queryName, SafeSocket *client,
                                                            const HttpHelper &httpHelper, const IContextLogger &logctx,
                                                            unsigned protocolFlags, PTreeReaderOptions xmlReadFlags,
                                                            MemberTurns *turns = nullptr);
