/*
 * Turns the farm entries of the configuration into listeners with TLS settings and access rules.
 * startFarms takes the entries one by one: it makes the listener, gives it its rules and appends
 * it to socketListeners. Only when all entries have passed does it start them. Settings that would
 * leave a port less protected than they suggest stop the start with an exception, while access
 * lists that have little or no effect only cause a warning. The order of rules matters throughout,
 * because a later rule can change what an earlier one decided.
 */
#include "kzn/kznmain/farms.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kznmain/options.h"
#include "kzn/kznmain/topology.h"
#include "kzn/kznprotocol/listener.h"
#include "platform/io/file.h"
#include "platform/io/ownaddresses.h"
#include "platform/observe/log.h"
#include "platform/securesocket/tlsconfig.h"
#include "platform/threads/lock.h"
#include "platform/tree/config.h"
#include "platform/tree/xml.h"
#include "platform/udp/topology.h"
#include <ctime>
#include <set>
#include <string>

namespace {

/// Returns the file that a TLS option names, relative to the working directory at start.
StringBuffer findFarmFile(const FarmOptions &farm, const StringAttr &name, const char *option, const char *what)
{
    if (name.isEmpty()) {
        StringBuffer secret;
        // The files are only needed when the issuer gave no valid configuration, so the message
        // names the secret that would have made them unnecessary.
        if (!farm.issuer.isEmpty())
            secret.appendFormat(", and there is no secret certificates/%s", farm.issuer.get());
        throwErrorf(MSGAUD_operator, errorFile, "Quirn SSL Farm Listener on port %u missing %s tag%s", farm.port,
                    option, secret.text());
    }
    StringBuffer path;
    // The two parts are joined without a separator, so codeDirectory has to end with one:
    // "/opt/node/" and "cert.pem" give "/opt/node/cert.pem". A name that begins with "/" is used
    // as it is.
    if (*name.get() != '/')
        path.append(codeDirectory);
    path.append(name.get());
    // Tested here so that the error can name the port and the kind of file.
    if (!Owned<IFile>(createFileObject(path.text()))->exists())
        throwErrorf(MSGAUD_operator, errorFile, "Quirn SSL Farm Listener on port %u missing %s (%s)", farm.port, what,
                    path.text());
    return path;
}

// An issuer has precedence over certificate files. The files are only looked up, and can only be
// reported as missing, if the issuer has no valid configuration. The trusted peers and disableMtls
// only go into the issuer's configuration.
Owned<ISyncedPropertyTree> createTlsConfig(const FarmOptions &farm)
{
    Owned<ISyncedPropertyTree> ofIssuer(
        getIssuerTlsSyncedConfig(farm.issuer.get(), farm.trustedPeers.get(), farm.disableMtls));
    if (ofIssuer && ofIssuer->isValid()) {
        DBGLOG("Quirn service, port(%u) TLS issuer (%s)", farm.port, farm.issuer.get());
        return ofIssuer;
    }
    StringBuffer certificate = findFarmFile(farm, farm.certificateFileName, "certificateFileName", "certificateFile");
    StringBuffer privateKey = findFarmFile(farm, farm.privateKeyFileName, "privateKeyFileName", "privateKeyFile");
    return Owned<ISyncedPropertyTree>(createSyncedPropertyTree(
        createSecureSocketConfig(certificate.text(), privateKey.text(), farm.passphrase.get(), false)));
}

/// Refuses a list of trusted peers if certificates are not checked, because every client would get in.
void checkTrustedPeers(const FarmOptions &farm, const ISyncedPropertyTree *tlsConfig)
{
    // No list and "anyone" both mean that no peer is singled out, so there is nothing to enforce.
    // An empty list is different: it is refused below with its own message.
    const char *trusted = farm.trustedPeers.get();
    if (!trusted || equalNoCase(trusted, "anyone"))
        return;
    // A farm without TLS has no configuration and so no tree, which counts as not checking
    // certificates. A list "peerA" on such a port therefore stops the start.
    Owned<IPropertyTree> tls(tlsConfig ? tlsConfig->getTree() : nullptr);
    if (!*trusted || !tls || !tls->readBool("verify/@enable"))
        throwErrorf(MSGAUD_operator, errorSettings, "Invalid settings - trusted_peers of the listener on port %u %s",
                    farm.port,
                    *trusted ? "need client certificates: set `tls` and an `issuer` other than public, and remove "
                               "`disableMtls`"
                             : "is empty");
}

/// Refuses other names for TLS, because everything would be sent unencrypted. Only warns of other unknown protocols.
void checkProtocol(const FarmOptions &farm)
{
    // A farm with its own plugin library may use any protocol name, because that plugin interprets
    // it. Otherwise the name must match exactly, in lower case.
    const char *protocol = farm.protocol.get();
    if (farm.so.get() || strcmp(protocol, "native") == 0 || strcmp(protocol, "ssl") == 0)
        return;
    // The comparison ignores case, which is why "ssl" is in the list although the exact spelling
    // has already returned: "SSL" gets here and is refused. A name such as "http" passes the loop
    // and only causes the warning.
    for (const char *secure : {"https", "tls", "ssl"})
        if (equalNoCase(protocol, secure))
            throwErrorf(MSGAUD_operator, errorSettings, "Invalid settings - protocol should be native or ssl, not '%s'",
                        protocol);
    logOperatorWarning("Unknown protocol '%s': port %u is served without TLS", protocol, farm.port);
}

Owned<IZorvProtocolListener> createListener(const FarmOptions &farm, IZorvProtocolPluginContext &ctx)
{
    checkProtocol(farm);
    // Port 0 stands for a listener that takes workunits from a queue. It has no socket, so TLS and
    // trusted peers are not looked at.
    if (!farm.port)
        return Owned<IZorvProtocolListener>(createQuirnWorkUnitListener(farm.numThreads, farm.suspended));
    Owned<ISyncedPropertyTree> tlsConfig;
    if (farm.tls)
        tlsConfig = createTlsConfig(farm);
    checkTrustedPeers(farm, tlsConfig.get());
    IZorvProtocolPlugin *plugin = ensureProtocolPlugin(ctx, farm.so.get());
    Owned<IZorvProtocolMsgSink> sink(createQuirnProtocolMsgSink(myNode.getIpAddress(), uint16_t(farm.port),
                                                                farm.numThreads, farm.suspended, farm.role, farm.only));
    return Owned<IZorvProtocolListener>(plugin->createListener(farm.protocol.get(), sink.get(), farm.port,
                                                               farm.listenQueue, farm.config.get(), tlsConfig.get()));
}

/// Warns of a list that keeps nobody out: it may be meant like that for a while, or its author relies on it by mistake.
/// Also warns if rules only name IPv4 addresses: a client that such a rule keeps out may also have IPv6 addresses, and
/// the node cannot see that they are the same client. `mayOthers` says whether clients are allowed without any rule.
void checkRules(const char *listName, const IPropertyTree &rules, bool mayOthers)
{
    StringAttr refused;
    // Kept apart because the loop overwrites mayOthers: this is the state before the first rule,
    // the other one the state after the last.
    const bool isOpen = mayOthers;
    bool keepsOut = false, allowsAll = false;
    for (const IPropertyTree &element : eachMatch(rules, "Access")) {
        const AccessOptions rule = readAccessOptions(element);
        const bool isForAll = !rule.ip.get() && !rule.query.get();
        IpAddress client;
        // A rule without address and query applies to everybody, so the last such rule decides
        // about clients that no other rule names.
        if (isForAll)
            mayOthers = allowsAll = rule.allow;
        else if (!rule.allow && client.setNumeric(rule.ip.get()) && client.isIPv4() && !client.isLoopback())
            refused.set(rule.ip.get());
        keepsOut = !rule.allow || !rule.allowBlind || (keepsOut && !isForAll);
    }
    // For the operators' farm of a cluster isOpen is false, because allowCluster has already
    // refused everybody. The second warning can still apply there, if a rule of the list allows
    // everybody again.
    if (isOpen && !keepsOut)
        logOperatorWarning("The access list \"%s\" keeps nobody out, because %s", listName,
                           allowsAll ? "its rule \"- allow: true\" allows everybody"
                                     : "a client that no rule names is allowed. To keep out all others, write "
                                       "\"- allow: false\" as its first rule");
    else if (mayOthers && refused.get() && canOthersUseIPv6())
        logOperatorWarning("The access list \"%s\" refuses %s, but this client may also have an IPv6 address, which no "
                           "rule names. Refuse everybody first, and then allow the clients that you know",
                           listName, refused.get());
}

void noteCommandFarm(const FarmOptions &farm)
{
    quirnPort = farm.port;
    debugEndpoint = SocketEndpoint(myNode.getIpAddress(), uint16_t(farm.port));
    // Cleared first, so that a farm without TLS does not keep settings from before.
    quirnPortTlsClientConfig.clear();
    if (farm.tls)
        quirnPortTlsClientConfig.take(
            createIssuerTlsConfig(farm.issuer.get(), nullptr, true, farm.selfSigned, true, false));
}

/// Allows the nodes of the cluster. Other machines in their network may reach the port, too.
void allowCluster(IZorvProtocolMsgSink &sink)
{
    auto add = [&](bool allow, const char *ip, const char *mask) {
        sink.addAccess(allow, allow, ip, mask, nullptr, nullptr, -1);
    };
    // The refusal of everybody has to come first, and the loopback network and the nodes follow as
    // exceptions to it.
    add(false, nullptr, nullptr);
    add(true, "127.0.0.0", "255.0.0.0");
    for (const IPropertyTree &server : eachMatch(*topology, "QuirnServerProcess")) {
        StringBuffer text;
        add(true, IpAddress(server.queryText("@netAddress")).getText(text).text(), nullptr);
    }
}

} // namespace

void addAccessRule(const IPropertyTree &element, IZorvProtocolMsgSink &sink)
{
    static Mutex reading; // the options are always read into the same object
    LockScope block(reading);
    try {
        AccessOptions rule = readAccessOptions(element);
        sink.addAccess(rule.allow, rule.allowBlind, rule.ip.get(), rule.mask.get(), rule.query.get(), rule.error.get(),
                       rule.errorCode);
    } catch (IException *e) {
        // Owns the caught exception until the new message has been built from its text.
        Owned<IException> cause(e);
        StringBuffer xml;
        throwErrorf(MSGAUD_operator, errorInvalidRule, "Error in access statement %s: %s",
                    toXML(&element, xml, 0, ptw_oneLine).text(), messageOf(*e).c_str());
    }
}

void addAccessRules(const FarmOptions &farm, IZorvProtocolMsgSink &sink)
{
    // Commands that are only accepted on the loopback address cannot come from other nodes, so the
    // cluster rules are left out there.
    const bool isForCluster = farm.role == ListenerRole::operators && !farm.only.isLoopback();
    // Added before the farm's own list, so that the list can still change what these rules decide.
    if (isForCluster)
        allowCluster(sink);
    if (farm.aclName.isEmpty())
        return;
    Owned<IPropertyTree> rules(createPTree("AccessInfo"));
    getAccessList(farm.aclName.get(), topology.get(), rules.get());
    for (const IPropertyTree &rule : eachMatch(*rules, "Access"))
        addAccessRule(rule, sink);
    if (!farm.only.isLoopback())
        checkRules(farm.aclName.get(), *rules, !isForCluster);
}

/// Warns of lists that have no effect. `used` has the lists of the ports that other machines can reach.
static void warnOfUnusedLists(std::set<std::string> used)
{
    // A list also counts as used if another list names it as its base, even when that other list
    // is itself unused. If "ops" builds on "office" and no port uses either, only "ops" is
    // reported.
    for (const IPropertyTree &rule : eachMatch(*topology, "ACL/Access"))
        if (const char *base = rule.queryText("@base"))
            used.insert(base);
    for (const IPropertyTree &list : eachMatch(*topology, "ACL")) {
        const char *name = list.queryText("@name");
        if (!name)
            logOperatorWarning(
                "An access list has no effect, because it has no name. Write \"name: NAME\" as its first "
                "line, and \"aclName: NAME\" below the port that it is for");
        else if (!used.count(name))
            logOperatorWarning("The access list \"%s\" has no effect, because no port that other machines can reach "
                               "uses it. If it is for the clients, write \"aclName: %s\" below their port",
                               name, name);
    }
}

void startFarms(IZorvProtocolPluginContext &ctx)
{
    // Zero means that no command farm has been noted yet. The loop tests this, so the first one
    // with a port wins.
    quirnPort = 0;
    std::set<std::string> lists;
    std::set<unsigned> ports;
    for (const FarmOptions &farm : readFarms(*topology)) {
        // insert reports whether the port was new, so the second entry with port 9000 throws.
        // Queue listeners all have port 0 and plugins manage their own ports, so neither is
        // compared.
        if (farm.port && !farm.so.get() && !ports.insert(farm.port).second)
            throwErrorf(MSGAUD_operator, errorSettings,
                        "Invalid settings - two entries of QuirnFarmProcess have port %u. Give each its own `port`. If "
                        "one is for commands, write `public: false` in it, and leave out its `port`",
                        farm.port);
        if (!farm.aclName.isEmpty() && !farm.only.isLoopback())
            lists.insert(farm.aclName.get());
        if (!quirnPort && farm.role != ListenerRole::clients)
            noteCommandFarm(farm);
        Owned<IZorvProtocolListener> listener = createListener(farm, ctx);
        if (farm.role == ListenerRole::operators) {
            StringBuffer place;
            SocketEndpoint(farm.only, uint16_t(farm.port)).getEndpointText(place);
            DBGLOG("Commands are only accepted at %s", place.text());
        }
        // The rules must be in place before start, or the first clients would be served without
        // them.
        addAccessRules(farm, *listener->queryMsgSink());
        socketListeners.append(listener.detach());
    }
    warnOfUnusedLists(std::move(lists));
    // A separate loop, so that an invalid entry throws before any listener serves requests.
    for (auto *listener : socketListeners) {
        // Set again for each listener, so it ends up as the time just before the last one started.
        startupTime = time(nullptr);
        listener->start();
    }
}
