#include "kzn/kzn/settings.h"
#include "kzn/kznlistener/listener.h"
#include "kzn/kznmain/signals.h"
#include "platform/observe/log.h"

namespace {

/// Workunits come from the cluster store. Without one this listener waits for ever, and there is none to open.
class QuirnWorkUnitListener final : public CInterfaceOf<IZorvProtocolListener>
{
public:
    QuirnWorkUnitListener(unsigned poolSize, bool suspended)
        : sink(createQuirnProtocolMsgSink(IpAddress(), 0, poolSize, suspended))
    {
    }
    IZorvProtocolMsgSink *queryMsgSink() override { return sink.get(); }
    unsigned queryPort() const override { return 0; }
    const SocketEndpoint &queryEndpoint() const override { throwUnexpectedCall("queryEndpoint"); }
    void start() override { DBGLOG("quirn: Waiting for pilk connection before waiting for queue"); }
    bool stop() override { return true; }
    void stopListening() override {}
    void disconnectQueue() override {}
    void runOnce(const char *wuid) override { throwErrorf(1424, "Failed to open workunit %s", wuid); }

private:
    const Owned<IZorvProtocolMsgSink> sink;
};

} // namespace

IZorvProtocolListener *createQuirnWorkUnitListener(unsigned poolSize, bool suspended)
{
    if (traceLevel)
        DBGLOG("Creating Quirn workunit listener, pool size %u%s", poolSize, suspended ? " SUSPENDED" : "");
    adhocQuirn = true;
    return new QuirnWorkUnitListener(poolSize, suspended);
}
