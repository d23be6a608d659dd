#include "kzn/kznmain/farms.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznlistener/listener.h"
#include "kzn/kznmain/topology.h"
#include "platform/io/file.h"
#include "platform/observe/log.h"
#include "platform/securesocket/tlsconfig.h"
#include "platform/tree/config.h"
#include "platform/tree/xml.h"
#include "platform/udp/topology.h"
#include <cstdlib>
#include <cstring>
#include <ctime>

namespace {

/// A farm's number, absent: the default. Anything that is none must not pass for 0, which means something here.
unsigned readNumber(const IPropertyTree &farm, const char *option, unsigned defaultValue, unsigned most)
{
    const char *text = farm.queryText(option);
    if (!text || !*text)
        return defaultValue;
    char *end;
    unsigned long value = strtoul(text, &end, 10);
    if (*end || *text < '0' || *text > '9' || value > most)
        throwErrorf(MSGAUD_operator, 1401, "Invalid settings - QuirnFarmProcess %s '%s' should be a number up to %u",
                    option, text, most);
    return unsigned(value);
}

struct Farm
{
    explicit Farm(const IPropertyTree &config)
        : config(config), port(readNumber(config, "@port", readNumber(config, "@servicePort", 9876, 65535), 65535)),
          listenQueue(readNumber(config, "@listenQueue", 600, 65535)),
          numThreads(readNumber(config, "@numThreads", 0, 100000)), suspended(config.readBool("@suspended")),
          protocol(config.queryText("@protocol"))
    {
        if (!numThreads)
            numThreads = numServerThreads;
        tls = config.readBool("@tls") || (protocol && !strcmp(protocol, "ssl"));
        const char *named = config.queryText("@issuer");
        issuer = named && *named ? named : config.readBool("@public", true) ? "public" : "local";
    }

    const IPropertyTree &config;
    unsigned port, listenQueue, numThreads;
    bool suspended, tls;
    const char *protocol; ///< may be null
    const char *issuer;
};

/// The file that a TLS option names, relative to the working directory at start.
StringBuffer farmFile(const Farm &farm, const char *option, const char *what)
{
    const char *name = farm.config.queryText(option);
    if (!name || !*name)
        throwErrorf(MSGAUD_operator, 1410, "Quirn SSL Farm Listener on port %u missing %s tag", farm.port, option + 1);
    StringBuffer path;
    if (*name != '/')
        path.append(codeDirectory);
    path.append(name);
    if (!Owned<IFile>(createFileObject(path.text()))->exists())
        throwErrorf(MSGAUD_operator, 1410, "Quirn SSL Farm Listener on port %u missing %s (%s)", farm.port, what,
                    path.text());
    return path;
}

Owned<ISyncedPropertyTree> createTlsConfig(const Farm &farm)
{
    Owned<ISyncedPropertyTree> ofIssuer(getIssuerTlsSyncedConfig(farm.issuer, farm.config.queryText("trusted_peers"),
                                                                 farm.config.readBool("@disableMtls")));
    if (ofIssuer && ofIssuer->isValid()) {
        DBGLOG("Quirn service, port(%u) TLS issuer (%s)", farm.port, farm.issuer);
        return ofIssuer;
    }
    StringBuffer certificate = farmFile(farm, "@certificateFileName", "certificateFile");
    StringBuffer privateKey = farmFile(farm, "@privateKeyFileName", "privateKeyFile");
    const char *passphrase = farm.config.queryText("@passphrase");
    return Owned<ISyncedPropertyTree>(
        createSyncedPropertyTree(createSecureSocketConfig(certificate.text(), privateKey.text(), passphrase, false)));
}

Owned<IZorvProtocolListener> createListener(const Farm &farm, IZorvProtocolPluginContext &ctx)
{
    if (!farm.port)
        return Owned<IZorvProtocolListener>(createQuirnWorkUnitListener(farm.numThreads, farm.suspended));
    Owned<ISyncedPropertyTree> tlsConfig;
    if (farm.tls)
        tlsConfig = createTlsConfig(farm);
    const char *protocol = farm.tls ? "ssl" : farm.protocol ? farm.protocol : "native";
    IZorvProtocolPlugin *plugin = ensureProtocolPlugin(ctx, farm.config.queryText("@so"));
    Owned<IZorvProtocolMsgSink> sink(
        createQuirnProtocolMsgSink(myNode.getIpAddress(), farm.port, farm.numThreads, farm.suspended));
    return Owned<IZorvProtocolListener>(plugin->createListener(protocol, sink.get(), farm.port, farm.listenQueue,
                                                               farm.config.queryText("@config"), tlsConfig.get()));
}

void addAccessList(const char *name, IZorvProtocolMsgSink &sink)
{
    Owned<IPropertyTree> rules(createPTree("AccessInfo"));
    getAccessList(name, topology.get(), rules.get());
    for (IPropertyTree &rule : eachMatch(rules.get(), "Access")) {
        try {
            sink.addAccess(rule.readBool("@allow", true), rule.readBool("@allowBlind", true), rule.queryText("@ip"),
                           rule.queryText("@mask"), rule.queryText("@query"), rule.queryText("@error"),
                           rule.readInt("@errorCode", -1));
        } catch (IException *e) {
            Owned<IException> cause(e);
            StringBuffer xml, reason;
            throwErrorf(MSGAUD_operator, 1439, "Error in access statement %s: %s",
                        toXML(&rule, xml, 0, ptw_oneLine).text(), e->errorMessage(reason).text());
        }
    }
}

void noteFirstFarm(const Farm &farm)
{
    quirnPort = farm.port;
    debugEndpoint = SocketEndpoint(myNode.getIpAddress(), farm.port);
    quirnPortTlsClientConfig.take(
        farm.tls ? createIssuerTlsConfig(farm.issuer, nullptr, true, farm.config.readBool("@selfSigned"), true, false)
                 : nullptr);
}

} // namespace

void startFarms(IZorvProtocolPluginContext &ctx)
{
    quirnPort = 0;
    for (IPropertyTree &config : eachMatch(topology.get(), "./QuirnFarmProcess")) {
        Farm farm(config);
        if (!quirnPort)
            noteFirstFarm(farm);
        Owned<IZorvProtocolListener> listener = createListener(farm, ctx);
        const char *accessList = config.queryText("@aclName");
        if (accessList && *accessList)
            addAccessList(accessList, *listener->queryMsgSink());
        socketListeners.append(listener.detach());
    }
    for (auto *listener : socketListeners) {
        startupTime = time(nullptr);
        listener->start();
    }
}
