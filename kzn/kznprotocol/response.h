// The reply to one request, as the engine writes it: results by their sequence numbers, followed by other sections.
#pragma once

#include "platform/runtime/basics.h"
#include "platform/tree/tree.h"
#include "platform/web/httphelper.h"
#include <string>
#include <string_view>

class FlushingStringBuffer;
class IContextLogger;
class IQuirnContextLogger;
class IRequestText;
class MemberTurns;
class SafeSocket;
struct ISetToXmlTransformer;
struct IXmlWriter;

/// The form in which a request wants its reply. Plug-ins and stored settings use these numbers, so they must not
/// change.
enum ProtocolFlags : unsigned
{
    ProtocolFlag_Blocked = 0x1,       // results as named blocks
    ProtocolFlag_Trim = 0x2,          // texts without trailing blanks
    ProtocolFlag_Native = 0x10000,    // not over HTTP
    ProtocolFlag_NativeRaw = 0x20000, // the rows' own bytes
    ProtocolFlag_NativeCsv = 0x40000, // only from the command line
    ProtocolFlag_NativeAscii = 0x80000,
    ProtocolFlag_Control = 0x100000,     // no envelope around the reply
    ProtocolFlag_Member = 0x200000,      // a member of an array, whose runs count into one logger
    ProtocolFlag_NoStats = 0x400000,     // statistics go to no workunit: the client may not send commands
    ProtocolFlag_UnseenStats = 0x800000, // nobody sees the statistics of this run, only those of all runs
    ProtocolFlag_XmlRequest = 0x1000000  // it may have attributes that are no options
};

/// Takes the rows of one output, which only one thread at a time writes. Other outputs may write into the same result
/// meanwhile. The rows of each output stay together.
class IZorvResultRows : public IInterface
{
public:
    /// Has to be called first, and only once. It begins the dataset, or with `extend` continues the one that earlier
    /// outputs have written. For XML and JSON, it returns a new writer for the rows, which has begun the array "Row".
    /// The caller ends that array and releases the writer before these rows. For other formats it returns null, and the
    /// rows are passed as their bytes if `appendRawData` is set, and as text otherwise. `xmlns` may be null.
    virtual IXmlWriter *addDataset(const char *name, const char *elementName, bool &appendRawData, unsigned writeFlags,
                                   bool extend, const char *xmlns) = 0;
    virtual void finalizeXmlRow() = 0; // call it after each row given to that writer
    virtual void appendRawRow(unsigned len, const void *data) = 0;
    virtual void appendSimpleRow(std::string_view text) = 0;
    virtual void appendRaw(unsigned len, const void *data) = 0; // call it only between rows
    virtual void end() = 0;                                     // call it after the last row
    /// Call this if not all rows will come. It removes the rows that were written, unless they have been sent.
    virtual void drop() noexcept = 0;
};

/// Any thread may write a result at any time.
class IZorvProtocolResultsWriter : public IInterface
{
public:
    /// Returns a new reference, which has to be released before the response. Outputs that write one result in the same
    /// graph appear in the order of their places, whenever they write. Outputs with the same place, or without one (0),
    /// appear in the order in which they begin. An output with a place has to be created here before the graph runs,
    /// and has to end or be dropped, because everything after it waits for it.
    [[nodiscard]] virtual IZorvResultRows *createRows(unsigned sequence, unsigned place = 0) = 0;

    virtual void setResultBool(const char *name, unsigned sequence, bool value) = 0;
    virtual void setResultData(const char *name, unsigned sequence, int len, const void *data) = 0;
    virtual void setResultDecimal(const char *name, unsigned sequence, int len, int precision, bool isSigned,
                                  const void *value) = 0;
    virtual void setResultInt(const char *name, unsigned sequence, int64_t value, unsigned size) = 0;
    // only for raw replies
    virtual void setResultRaw(const char *name, unsigned sequence, int len, const void *data) = 0;
    virtual void setResultReal(const char *name, unsigned sequence, double value) = 0;
    virtual void setResultSet(const char *name, unsigned sequence, bool isAll, size32_t len, const void *data,
                              ISetToXmlTransformer *transformer) = 0;
    virtual void setResultString(const char *name, unsigned sequence, int len, const char *text) = 0;
    virtual void setResultUInt(const char *name, unsigned sequence, uint64_t value, unsigned size) = 0;
    virtual void setResultUnicode(const char *name, unsigned sequence, int units, const UChar *text) = 0;
    virtual void setResultVarString(const char *name, unsigned sequence, const char *text) = 0;
    virtual void setResultVarUnicode(const char *name, unsigned sequence, const UChar *text) = 0;

    virtual void beginGraph() {} // for the workflow item of the calling thread. Only one graph runs at a time
    /// Removes what that item has written, unless it has been sent, because the item runs again.
    virtual void forgetItem(unsigned) {}
};

class IZorvProtocolResponse : public IInterface
{
public:
    virtual unsigned getFlags() const = 0;                             // ProtocolFlags
    virtual IZorvProtocolResultsWriter *queryZorvResultsSection() = 0; // borrowed
    /// Appends a whole document after the results. Its markup may differ from theirs. Native replies have no markup.
    virtual void appendContent(TextMarkupFormat markup, const char *content, const char *name) = 0;
    /// Returns a new writer for such a document. The writer has to be released before the response. If `name` is null,
    /// the writer itself names what it writes.
    virtual IXmlWriter *writeAppendContent(const char *name) = 0;
    virtual void finalize(unsigned seqNo) = 0; // call it once, at the end, with the member's number in an array of
                                               // requests
    virtual bool checkConnection() = 0;        // returns whether the client is still there
    virtual void sendHeartBeat() = 0;
    virtual void flush() = 0; // no result continues after it
    /// Removes what was written, because the run starts over. Returns false if some of it has been sent.
    virtual bool takeBack() { return false; }
    /// Returns whether it is known that the client has left. The call costs nothing.
    virtual bool isAbandoned() const { return false; }
    /// Returns the client's address for the log, as in " from 10.0.0.100". It is empty if there is no client.
    virtual std::string getSender() const { return {}; }
    /// Throws if an access rule refuses rows that the client has sent in their stored form. Only the run can read them,
    /// and some come later than the request.
    virtual void checkRows(const IRequestText &) const {}
};

class IZorvNativeProtocolResponse : public IZorvProtocolResponse
{
public:
    virtual SafeSocket *querySafeSocket() = 0; // borrowed; null if the request came from no client
};

/// The access rules for the client of a request.
class RowRules
{
public:
    virtual void checkRows(const IRequestText &rows) const = 0; ///< see IZorvProtocolResponse

protected:
    ~RowRules() = default;
};

/// Returns whether the URL asks for only one result. That result then has nothing around it.
bool wantsResultAlone(const HttpHelper &httpHelper);

/// Returns a new reference. The client may be null. The name, the client, the logger and `httpHelper` have to outlive
/// the response. With `turns`, finalize waits for the member's turn.
[[nodiscard]] IZorvProtocolResponse *createProtocolResponse(const char *queryName, SafeSocket *client,
                                                            const HttpHelper &httpHelper, const IContextLogger &logctx,
                                                            unsigned protocolFlags, PTreeReaderOptions xmlReadFlags,
                                                            MemberTurns *turns = nullptr,
                                                            const RowRules *rules = nullptr);
