#include "kzn/kzn/settings.h"
#include "kzn/kznlistener/accesstable.h"
#include "kzn/kznlistener/listener.h"
#include "platform/udp/topology.h"

namespace {

class QuirnProtocolMsgSink final : public CInterfaceOf<IZorvNativeProtocolMsgSink>
{
public:
    QuirnProtocolMsgSink(const SocketEndpoint &ep, unsigned poolSize, bool suspended)
        : ep(ep), poolSize(poolSize), suspended(suspended)
    {
    }
    CriticalSection &getActiveCrit() override { return activeCrit; }
    bool getIsSuspended() const override { return suspended; }
    unsigned getActiveThreadCount() const override { return threadsActive; }
    unsigned getPoolSize() const override { return poolSize; }
    unsigned getMaxActiveThreads() const override { return maxThreadsActive; }
    void setMaxActiveThreads(unsigned count) override { maxThreadsActive = count; }
    void incActiveThreadCount() override { threadsActive++; }
    void decActiveThreadCount() override { threadsActive--; }

    void addAccess(bool allow, bool allowBlind, const char *ip, const char *mask, const char *query,
                   const char *errorMsg, int errorCode) override
    {
        accessTable.add(allow, allowBlind, ip, mask, query, errorMsg, errorCode);
    }
    void checkAccess(const IpAddress &peer, const char *queryName, const IRequestText &queryText,
                     bool isBlind) override;
    void queryAccessInfo(StringBuffer &info) override { accessTable.report(info); }
    StringArray &getTargetNames(StringArray &targets) override;

    IZorvProtocolMsgContext *createMsgContext(time_t) override { throwUnimplemented("createMsgContext"); }
    void noteQuery(IZorvProtocolMsgContext *, const char *, bool, uint64_t, uint64_t, const QueryRunFigures &, bool,
                   unsigned) override
    {
    }
    void onQueryMsg(IZorvProtocolMsgContext *, IPropertyTree *, IZorvProtocolResponse *, unsigned, PTreeReaderOptions,
                    const char *, unsigned, QueryRunFigures &, StringBuffer &) override
    {
    }
    void onControlMsg(IZorvProtocolMsgContext *, IPropertyTree *, IZorvProtocolResponse *) override {}
    void onDebugMsg(IZorvProtocolMsgContext *, const char *, IPropertyTree *, IXmlWriter &) override {}

private:
    const SocketEndpoint ep;
    const unsigned poolSize;
    const bool suspended;
    AccessTable accessTable;
    CriticalSection activeCrit; // of the two counts
    unsigned threadsActive = 0, maxThreadsActive = 0;
};

/// The cluster has to be able to steer itself, whatever rules an operator has set.
bool isOfThisCluster(const IpAddress &peer)
{
    if (peer.isOnThisMachine())
        return true;
    ServerIdentifier node;
    node.netAddress = peer.queryIPv4();
    return !node.isNull() && Owned<const ITopologyServer>(getTopology())->isServer(node);
}

void QuirnProtocolMsgSink::checkAccess(const IpAddress &peer, const char *queryName, const IRequestText &queryText,
                                       bool isBlind)
{
    if (!beginsWithNoCase(queryName, "control:") || !isOfThisCluster(peer))
        accessTable.check(peer, queryName, queryText, isBlind, !blindLogging);
}

StringArray &QuirnProtocolMsgSink::getTargetNames(StringArray &targets)
{
    for (unsigned i = 0; i < allQuerySetNames.length(); i++)
        targets.append(allQuerySetNames.item(i));
    return targets;
}

} // namespace

IZorvProtocolMsgSink *createQuirnProtocolMsgSink(const IpAddress &ip, uint16_t port, unsigned poolSize, bool suspended)
{
    return new QuirnProtocolMsgSink(SocketEndpoint(ip, port), poolSize, suspended);
}
