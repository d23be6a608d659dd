#pragma once

#include "kzn/kznprotocol/response.h"
#include "platform/threads/lock.h"
#include "platform/web/replybuffer.h"

#include <atomic>
#include <climits>
#include <compare>
#include <vector>

/// The form in which a response shows its results.
struct ResultsStyle
{
    TextMarkupFormat mlFmt = MarkupFmt_Unknown;
    bool isBlocked = false, isRaw = false, isHTTP = false;
    PTreeReaderOptions xmlReadFlags = ptr_none;
    // These are set if a client wants one result instead of the whole reply.
    bool adaptiveRoot = false;
    bool onlyUseFirstRow = false;
    StringAttr resultFilter; // the result's name
    StringAttr tagName;      // name of the result's element
};

class CZorvNativeResultsWriter;

/// The place of one output's dataset, or of a scalar, within the order of its result.
struct ResultPlace
{
    static constexpr unsigned notBegun = UINT_MAX;

    unsigned sequence, graph, place;
    unsigned begun = notBegun; // counts

    auto operator<=>(const ResultPlace &) const = default;
};

class ResultPart final : public CInterfaceOf<IZorvResultRows>
{
public:
    ResultPart(CZorvNativeResultsWriter &results, ResultPlace at, unsigned item, bool mayRepeat);

    IXmlWriter *addDataset(const char *name, const char *elementName, bool &appendRawData, unsigned writeFlags,
                           bool extend, const char *xmlns) override;
    void finalizeXmlRow() override;
    void appendRawRow(unsigned len, const void *data) override;
    void appendSimpleRow(std::string_view text) override;
    void appendRaw(unsigned len, const void *data) override { buffer.append(len, data); }
    void end() override { isEnded.store(true, std::memory_order_release); }
    void drop() noexcept override;

private:
    friend CZorvNativeResultsWriter;

    bool takeBack();
    void passOn();
    void goOnAfter(ResultPart &before);

    CZorvNativeResultsWriter &results;
    FlushingStringBuffer buffer;
    ResultPlace at; // changed under the lock of the results
    const unsigned item;
    const bool mayRepeat;             // the item may run again, so its results are sent only at the end
    std::atomic<bool> isEnded{false}; // nothing writes it any more
    bool isExtension = false;
    bool isFirstRowAlone = false;
    bool hasOthers = false; // it contains rows of earlier parts
    bool maySend;           // everything before it has ended
};

/// The results of one response. Each output has its own buffer, so outputs may come in any order and in parallel.
/// Outputs that extend the same result are joined when the result is sent: at the end, or earlier to a native client,
/// once enough rows have gathered and the outputs before have ended. What an item writes that may run again always
/// waits for the end.
class CZorvNativeResultsWriter final : public CInterfaceOf<IZorvProtocolResultsWriter>
{
public:
    CZorvNativeResultsWriter(SafeSocket *client, const IContextLogger &logctx, ResultsStyle &&style)
        : style(std::move(style)), client(client), logctx(logctx)
    {
    }
    ~CZorvNativeResultsWriter() override UNCHECKED_LOCKS; // no thread writes any more

    IZorvResultRows *createRows(unsigned sequence, unsigned place = 0) override;
    void setResultBool(const char *name, unsigned sequence, bool value) override;
    void setResultData(const char *name, unsigned sequence, int len, const void *data) override;
    void setResultDecimal(const char *name, unsigned sequence, int len, int precision, bool isSigned,
                          const void *value) override;
    void setResultInt(const char *name, unsigned sequence, int64_t value, unsigned size) override;
    void setResultRaw(const char *name, unsigned sequence, int len, const void *data) override;
    void setResultReal(const char *name, unsigned sequence, double value) override;
    void setResultSet(const char *name, unsigned sequence, bool isAll, size32_t len, const void *data,
                      ISetToXmlTransformer *transformer) override;
    void setResultString(const char *name, unsigned sequence, int len, const char *text) override;
    void setResultUInt(const char *name, unsigned sequence, uint64_t value, unsigned size) override;
    void setResultUnicode(const char *name, unsigned sequence, int units, const UChar *text) override;
    void setResultVarString(const char *name, unsigned sequence, const char *text) override;
    void setResultVarUnicode(const char *name, unsigned sequence, const UChar *text) override;
    void beginGraph() override;
    void forgetItem(unsigned item) override;

    void flush();    // closes every result
    void takeBack(); // removes what has not been sent
    /// Sends the results to an HTTP client: all of them, or the one it asked for. `delim` separates two results. The
    /// caller's `needDelimiter` shows whether a delimiter has to come first.
    // the run has ended, so no other thread writes
    void finalize(const char *delim, bool &needDelimiter) UNCHECKED_LOCKS;

    const ResultsStyle style;

private:
    friend ResultPart;
    using Parts = std::vector<Owned<ResultPart>>;

    ResultPart &addPart(unsigned sequence, unsigned place);
    void begin(ResultPart &part);
    bool bringToFront(ResultPart &part);
    void drop(ResultPart &part);
    static void joinParts(Parts::iterator first, Parts::iterator last);
    void sortParts() NEEDS_LOCK(resultsCrit);
    bool isAdaptive(const char *name) const;
    const char *adaptiveTag(const char *name) const;
    template <class Write> void writeScalar(const char *name, unsigned sequence, Write write);
    void writeBytes(const char *name, unsigned sequence, size_t len, const void *data); // unchanged
    void writeText(const char *name, unsigned sequence, const StringBuffer &text);

    SafeSocket *const client; // borrowed, may be null
    const IContextLogger &logctx;

    BriefMutex resultsCrit;
    Parts parts GUARDED_BY(resultsCrit);
    unsigned numBegun GUARDED_BY(resultsCrit) = 0;
    unsigned graph GUARDED_BY(resultsCrit) = 0;     // number of the latest graph
    unsigned graphItem GUARDED_BY(resultsCrit) = 0; // the item for which the graph runs
    bool mayGraphRepeat GUARDED_BY(resultsCrit) = false;
};

/// Sends the content of a closed buffer. If a delimiter is due, `delim` comes before the first byte.
void writePayload(SafeSocket &client, FlushingStringBuffer &buffer, const char *delim, bool &needDelimiter);
