#pragma once

#include "kzn/kznprotocol/response.h"
#include "platform/core/containers.h"
#include "platform/threads/lock.h"
#include "platform/web/replybuffer.h"

#include <atomic>

/// How a response shows its results.
struct ResultsStyle
{
    TextMarkupFormat mlFmt = MarkupFmt_Unknown;
    bool isBlocked = false, isRaw = false, isHTTP = false;
    PTreeReaderOptions xmlReadFlags = ptr_none;
    // What a client asked for that wants one result in place of the whole reply
    bool adaptiveRoot = false;
    bool onlyUseFirstRow = false;
    StringAttr resultFilter; // its name
    StringAttr tagName;      // its element
};

/// The results of one response. Each sequence has a buffer of its own, so they may come in any order and at once.
class CZorvNativeResultsWriter final : public CInterfaceOf<IZorvNativeProtocolResultsWriter>
{
public:
    CZorvNativeResultsWriter(SafeSocket *client, const IContextLogger &logctx, ResultsStyle &&style)
        : style(std::move(style)), client(client), logctx(logctx)
    {
    }

    IXmlWriter *addDataset(const char *name, unsigned sequence, const char *elementName, bool &appendRawData,
                           unsigned writeFlags, bool extend, const char *xmlns) override;
    void finalizeXmlRow(unsigned sequence) override;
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
    void appendRawRow(unsigned sequence, unsigned len, const void *data) override;
    void appendSimpleRow(unsigned sequence, const char *text) override;
    void appendRaw(unsigned sequence, unsigned len, const void *data) override;

    FlushingStringBuffer &queryResult(unsigned sequence, bool extend = false)
    {
        FlushingStringBuffer *found = latest.load(std::memory_order_acquire);
        return found && found->number == sequence ? *found : findResult(sequence, extend);
    }
    void flush(); // closes every result
    /// Sends the results to an HTTP client: all, or the one it asked for. `delim` stands between two of them; the
    /// caller's `needDelimiter` tells whether one is due.
    void finalize(const char *delim, bool *needDelimiter) UNCHECKED_LOCKS; // the run has ended: nobody else writes
    Owned<FlushingStringBuffer> createBuffer(bool extend = false) const;

    const ResultsStyle style;

private:
    FlushingStringBuffer &findResult(unsigned sequence, bool extend);
    bool isAdaptive(const char *name) const;
    const char *adaptiveTag(const char *name) const;
    FlushingStringBuffer &startScalar(const char *name, unsigned sequence);

    SafeSocket *const client; // borrowed, may be null
    const IContextLogger &logctx;

    CriticalSection resultsCrit;
    IArrayOf<FlushingStringBuffer> resultMap GUARDED_BY(resultsCrit); // by sequence; null where none was written
    std::atomic<FlushingStringBuffer *> latest{nullptr};              // of them: rows find theirs without the lock
};

/// Sends what a closed buffer holds, with `delim` before its first byte when one is due.
void writePayload(SafeSocket &client, FlushingStringBuffer &buffer, const char *delim = nullptr,
                  bool *needDelimiter = nullptr);
