// The seam between the engine and what speaks to clients. A protocol plug-in library sees this header alone.
#pragma once

#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/io/socket.h"

class ISyncedPropertyTree;

/// The configuration that a plug-in may read.
class IZorvProtocolPluginContext : public IInterface
{
public:
    virtual int ctxGetPropInt(const char *name, int defaultValue) const = 0;
    virtual bool ctxGetPropBool(const char *name, bool defaultValue) const = 0;
    virtual const char *ctxQueryProp(const char *name) const = 0; ///< null when absent
};

/// The server side of one listener, as the plug-in sees it.
class IZorvProtocolMsgSink : public IInterface
{
public:
    virtual bool getIsSuspended() const = 0;
    virtual unsigned getPoolSize() const = 0;
    /// Appends a rule; the last one that matches a request decides. Null texts are left out; `errorCode` -1 is none.
    virtual void addAccess(bool allow, bool allowBlind, const char *ip, const char *mask, const char *query,
                           const char *errorMsg, int errorCode) = 0;
};

class IZorvProtocolListener : public IInterface
{
public:
    virtual IZorvProtocolMsgSink *queryMsgSink() = 0;
    virtual unsigned queryPort() const = 0;
    virtual const SocketEndpoint &queryEndpoint() const = 0;
    virtual void start() = 0;         ///< returns when requests are accepted; throws when the port cannot be had
    virtual bool stop() = 0;          ///< returns when every request has ended; also when it never started
    virtual void stopListening() = 0; ///< no new requests; from any thread, also after a fault
    virtual void disconnectQueue() = 0;
    virtual void runOnce(const char *query) = 0; ///< one request on the calling thread
};

class IActiveQueryLimiterFactory;

class IZorvProtocolPlugin : public IInterface
{
public:
    /// `protocol` is "native", "ssl" or "runOnce"; `config` and `tlsConfig` may be null.
    virtual IZorvProtocolListener *createListener(const char *protocol, IZorvProtocolMsgSink *sink, unsigned port,
                                                  unsigned listenQueue, const char *config,
                                                  const ISyncedPropertyTree *tlsConfig) = 0;
};

/// Entry function of a plug-in library; the engine's own makes the built-in plug-in. `limiterFactory` may be null.
extern "C" IZorvProtocolPlugin *loadZorvProtocolPlugin(IZorvProtocolPluginContext *ctx,
                                                       IActiveQueryLimiterFactory *limiterFactory);
void unloadZorvProtocolPlugin(); ///< the built-in one; repeatable
