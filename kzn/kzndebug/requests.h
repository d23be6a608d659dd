#pragma once

// What a server may ask graphs and edges on an agent. The server fills a request and sends it. The agent reads it from
// the packet and executes it. The packet has the header, the flags, "PROXY", and what `serialize` writes: u8 type, u64
// proxy id, and the fields of the type.

#include "platform/core/buffer.h"
#include "platform/debugger/breakpoint.h"

enum DebugRequestType : byte
{
    DEBUGREQUEST_OUTPUTCHILDGRAPH = 0,
    DEBUGREQUEST_OUTPUTLINKSFORCHILDGRAPH = 1,
    DEBUGREQUEST_LOOKUPACTIVITYBYEDGEID = 2,
    DEBUGREQUEST_PRINTEDGE = 3,
    DEBUGREQUEST_SETBREAKPOINT = 4,
    DEBUGREQUEST_SEARCHHISTORIES = 5,
    DEBUGREQUEST_GETRESETGLOBALCOUNTS = 6
};

class DebugRequestBase : public CInterfaceOf<IInterface>
{
public:
    virtual void serialize(MemoryBuffer &out) const { out.append(byte(function)).append(proxyId); }
    /// Writes nothing if the object is gone.
    virtual void executeRequest(IXmlWriter &out) const = 0;

protected:
    DebugRequestBase(DebugRequestType function, uint64_t proxyId) : function(function), proxyId(proxyId) {}
    explicit DebugRequestBase(MemoryBuffer &in)
    {
        byte type;
        in.read(type).read(proxyId);
        function = DebugRequestType(type);
    }

    DebugRequestType function;
    uint64_t proxyId;
};

class DebugRequestOutputChildGraph final : public DebugRequestBase
{
public:
    DebugRequestOutputChildGraph(uint64_t proxyId, unsigned sequence)
        : DebugRequestBase(DEBUGREQUEST_OUTPUTCHILDGRAPH, proxyId), sequence(sequence)
    {
    }
    explicit DebugRequestOutputChildGraph(MemoryBuffer &in) : DebugRequestBase(in) { in.read(sequence); }
    void serialize(MemoryBuffer &out) const override
    {
        DebugRequestBase::serialize(out);
        out.append(sequence);
    }
    void executeRequest(IXmlWriter &out) const override;

private:
    unsigned sequence;
};

class DebugRequestWithId : public DebugRequestBase
{
public:
    void serialize(MemoryBuffer &out) const override
    {
        DebugRequestBase::serialize(out);
        out.append(id.get());
    }

protected:
    DebugRequestWithId(DebugRequestType function, uint64_t proxyId, const char *id)
        : DebugRequestBase(function, proxyId), id(id)
    {
    }
    explicit DebugRequestWithId(MemoryBuffer &in) : DebugRequestBase(in)
    {
        const char *text;
        in.read(text);
        id.set(text);
    }

    StringAttr id;
};

class DebugRequestOutputLinksForChildGraph final : public DebugRequestWithId
{
public:
    DebugRequestOutputLinksForChildGraph(uint64_t proxyId, const char *parentId)
        : DebugRequestWithId(DEBUGREQUEST_OUTPUTLINKSFORCHILDGRAPH, proxyId, parentId)
    {
    }
    explicit DebugRequestOutputLinksForChildGraph(MemoryBuffer &in) : DebugRequestWithId(in) {}
    void executeRequest(IXmlWriter &out) const override;
};

class DebugRequestLookupActivityByEdgeId final : public DebugRequestWithId
{
public:
    DebugRequestLookupActivityByEdgeId(uint64_t proxyId, const char *edgeId)
        : DebugRequestWithId(DEBUGREQUEST_LOOKUPACTIVITYBYEDGEID, proxyId, edgeId)
    {
    }
    explicit DebugRequestLookupActivityByEdgeId(MemoryBuffer &in) : DebugRequestWithId(in) {}
    void executeRequest(IXmlWriter &out) const override;
};

class DebugRequestPrintEdge final : public DebugRequestBase
{
public:
    DebugRequestPrintEdge(uint64_t proxyId, unsigned startRow, unsigned numRows)
        : DebugRequestBase(DEBUGREQUEST_PRINTEDGE, proxyId), startRow(startRow), numRows(numRows)
    {
    }
    explicit DebugRequestPrintEdge(MemoryBuffer &in) : DebugRequestBase(in) { in.read(startRow).read(numRows); }
    void serialize(MemoryBuffer &out) const override
    {
        DebugRequestBase::serialize(out);
        out.append(startRow).append(numRows);
    }
    void executeRequest(IXmlWriter &out) const override;

private:
    unsigned startRow, numRows;
};

class DebugRequestSetRemoveBreakpoint final : public DebugRequestBase
{
public:
    DebugRequestSetRemoveBreakpoint(uint64_t proxyId, IBreakpointInfo &bp, bool isRemove)
        : DebugRequestBase(DEBUGREQUEST_SETBREAKPOINT, proxyId), bp(&bp), isRemove(isRemove)
    {
    }
    explicit DebugRequestSetRemoveBreakpoint(MemoryBuffer &in) : DebugRequestBase(in)
    {
        bp.take(new CBreakpointInfo(in));
        in.read(isRemove);
    }
    void serialize(MemoryBuffer &out) const override
    {
        DebugRequestBase::serialize(out);
        bp->serialize(out);
        out.append(isRemove);
    }
    void executeRequest(IXmlWriter &out) const override;

private:
    Linked<IBreakpointInfo> bp;
    bool isRemove;
};

class DebugRequestSearchHistories final : public DebugRequestBase
{
public:
    DebugRequestSearchHistories(uint64_t proxyId, IRowMatcher *matcher, bool fullRows)
        : DebugRequestBase(DEBUGREQUEST_SEARCHHISTORIES, proxyId), matcher(matcher), fullRows(fullRows)
    {
    }
    explicit DebugRequestSearchHistories(MemoryBuffer &in) : DebugRequestBase(in)
    {
        matcher.take(createRowMatcher(in));
        in.read(fullRows);
    }
    void serialize(MemoryBuffer &out) const override
    {
        DebugRequestBase::serialize(out);
        matcher->serialize(out);
        out.append(fullRows);
    }
    void executeRequest(IXmlWriter &out) const override;

private:
    Linked<IRowMatcher> matcher;
    bool fullRows;
};

class DebugRequestGetResetGlobalCounts final : public DebugRequestBase
{
public:
    explicit DebugRequestGetResetGlobalCounts(uint64_t proxyId)
        : DebugRequestBase(DEBUGREQUEST_GETRESETGLOBALCOUNTS, proxyId)
    {
    }
    explicit DebugRequestGetResetGlobalCounts(MemoryBuffer &in) : DebugRequestBase(in) {}
    void executeRequest(IXmlWriter &out) const override;
};
