// The built-in plug-in.

#include "kzn/kznprotocol/protocol.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznprotocol/socketlistener.h"
#include "platform/observe/log.h"
#include "platform/tree/config.h"

#include <cstring>

/// Reads "a=b,c=d": each name before a "=" is an alias of the target after it. A target's own name always means that
/// target.
static void readAliases(const char *list, const StringArray &targetNames, NameValueSet &aliases)
{
    // An item that does not split into exactly two sides is skipped without an error. With the
    // targets "b,d", the list "a=b,d=b,c" sets only a: d is itself a target, and c has no second
    // side.
    StringArray items;
    splitList(list, ',', items);
    for (unsigned i = 0; i < items.length(); i++) {
        StringArray sides;
        splitList(items.item(i), '=', sides);
        if (sides.length() == 2 && !targetNames.contains(sides.item(0)))
            aliases.set(sides.item(0), sides.item(1));
    }
}

ProtocolSettings::ProtocolSettings(const IZorvProtocolPluginContext &ctx)
{
    StringArray targetNames;
    // The targets have to be known before the aliases are read, because an alias with the name of
    // a target is dropped.
    splitList(ctx.ctxQueryProp("@querySets"), ',', targetNames, true);
    readAliases(ctx.ctxQueryProp("@targetAliases"), targetNames, targetAliases);
    maxBlockSize = unsigned(ctx.ctxGetPropInt("@maxBlockSize", 10000000));
    defaultXmlReadFlags = ctx.ctxGetPropBool("@defaultStripLeadingWhitespace", true) ? ptr_ignoreWhiteSpace : ptr_none;
    constexpr int mostThreads = 256; // for one array
    // The range is applied while the number is still signed, so -3 becomes 1 and not a huge
    // unsigned value; 1000 becomes 256.
    numRequestArrayThreads = unsigned(std::clamp(ctx.ctxGetPropInt("@requestArrayThreads", 5), 1, mostThreads));
    maxHttpConnectionRequests = unsigned(ctx.ctxGetPropInt("@maxHttpConnectionRequests", 0));
    maxHttpKeepAliveWait = unsigned(ctx.ctxGetPropInt("@maxHttpKeepAliveWait", 5000));
}

QueryRunFigures &QueryRunFigures::operator+=(const QueryRunFigures &other)
{
    // `begun` is left alone: it is a point in time, so a sum of two would mean nothing.
    memused += other.memused;
    agentsReplyLen += other.agentsReplyLen;
    agentsDuplicates += other.agentsDuplicates;
    agentsResends += other.agentsResends;
    return *this;
}

StringBuffer QueryRunFigures::agentsText() const
{
    StringBuffer text;
    text.appendFormat("agentsreply=%u duplicatePackets=%u resentPackets=%u", agentsReplyLen, agentsDuplicates,
                      agentsResends);
    return text;
}

namespace {

// Stays null until a load brings a factory. Each new listener gets the pointer as it is at that
// moment.
Owned<IActiveQueryLimiterFactory> queryLimiterFactory;

class CZorvProtocolPlugin final : public CInterfaceOf<IZorvProtocolPlugin>
{
public:
    explicit CZorvProtocolPlugin(const IZorvProtocolPluginContext &ctx) : settings(ctx) {}

    IZorvProtocolListener *createListener(const char *protocol, IZorvProtocolMsgSink *sink, unsigned port,
                                          unsigned listenQueue, const char *,
                                          const ISyncedPropertyTree *tlsConfig) override
    {
        // Logged before the checks below, so the line is there even if one of them fails.
        if (traceLevel)
            traceListener(protocol, *sink, listenQueue, tlsConfig);
        auto *nativeSink = dynamic_cast<IZorvNativeProtocolMsgSink *>(sink);
        REQUIRE(nativeSink);
        // Only "ssl" is told apart. With any other protocol the listener gets no TLS
        // configuration, even if the caller passed one.
        bool isSSL = strcmp(protocol, "ssl") == 0;
        REQUIRE(tlsConfig || !isSSL);
        return new ProtocolSocketListener(nativeSink, port, listenQueue, isSSL ? tlsConfig : nullptr, settings,
                                          queryLimiterFactory.get());
    }

private:
    static void traceListener(const char *protocol, const IZorvProtocolMsgSink &sink, unsigned listenQueue,
                              const ISyncedPropertyTree *tlsConfig);

    const ProtocolSettings settings;
};

void CZorvProtocolPlugin::traceListener(const char *protocol, const IZorvProtocolMsgSink &sink, unsigned listenQueue,
                                        const ISyncedPropertyTree *tlsConfig)
{
    // Holds the tree until the line is logged, because `issuer` is borrowed from it.
    Owned<IPropertyTree> tls(tlsConfig ? tlsConfig->getTree() : nullptr);
    const char *issuer = tls ? tls->queryText("@issuer") : nullptr;
    DBGLOG("Creating Quirn socket listener, protocol %s, issuer=%s, pool size %u, listen queue %u%s", protocol,
           issuer ? issuer : "none", sink.getPoolSize(), listenQueue, sink.getIsSuspended() ? " SUSPENDED" : "");
}

Owned<IZorvProtocolPlugin> builtIn;

} // namespace

IZorvProtocolPlugin *loadZorvProtocolPlugin(IZorvProtocolPluginContext *ctx, IActiveQueryLimiterFactory *limiterFactory)
{
    // Only the first factory is kept; later calls leave it in place. `link` adds a reference, as
    // the caller keeps its own, while `take` below adopts that of the new object. No lock is
    // taken, so calls must not overlap.
    if (!queryLimiterFactory)
        queryLimiterFactory.link(limiterFactory);
    if (!builtIn && ctx)
        builtIn.take(new CZorvProtocolPlugin(*ctx));
    // Null if no call has passed a context yet. Otherwise the caller gets a reference of its own
    // to release.
    return builtIn.getLink();
}

void unloadZorvProtocolPlugin()
{
    // Gives up only the references held here, so a plug-in that a caller still holds lives on. The
    // next load with a context reads the settings anew.
    queryLimiterFactory.clear();
    builtIn.clear();
}
