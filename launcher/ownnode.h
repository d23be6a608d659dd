#pragma once

// The node of a configuration on this machine: checks which program listens on its port, and sends commands to it.

#include "kzn/kznmain/options.h"
#include "platform/core/buildhash.h"
#include "platform/core/clock.h"
#include "platform/core/error.h"
#include "platform/io/secret.h"
#include "platform/io/socket.h"
#include "platform/securesocket/securesocket.h"
#include "platform/store/storeplace.h"
#include "platform/tree/xml.h"

#include <cstdio>
#include <string>
#include <unistd.h>
#include <utility>

class OwnNode
{
public:
    explicit OwnNode(const IPropertyTree &options)
    {
        for (const FarmOptions &farm : readFarms(options))
            if (farm.port) { // other listeners take workunits
                if (!clients.port && farm.role != ListenerRole::operators)
                    clients = farm;
                if (!operators.port && farm.role != ListenerRole::clients)
                    operators = farm;
            }
        if (!clients.port)
            throwError(MSGAUD_user, -1, "The configuration has no listener (QuirnFarmProcess) with a port");
    }

    unsigned queryPort() const { return clients.port; }
    /// Returns the options and the beginning of the URL with which curl requests a query or sends a command.
    std::string getAddress() const { return getAddress(clients); }
    std::string getCurlOptions() const { return getCurlOptions(clients); }
    std::string getCommandCall() const { return "curl " + getCurlOptions(operators) + getAddress(operators); }
    /// Returns whether the node is running. Waits for a node that is stopping. Throws if another program, or a node of
    /// another folder, listens on its port.
    bool isRunning() const
    {
        constexpr unsigned answerMs = 10000, stopMs = 600000, pauseMs = 100;
        bool isStopping = false, wasSilent = false;
        for (const ElapsedTimer timer; timer.elapsedMs() < stopMs; sleepMs(pauseMs)) {
            const bool areClientsServed = bool(connect(clients));
            if (!areClientsServed && !connect(operators))
                return false;
            Owned<IPropertyTree> answer = ask("state", answerMs);
            if (!answer && !std::exchange(wasSilent, true))
                continue; // it may have crashed, and start again
            if (!isStopping && !isLeaving(answer.get())) {
                checkIsOwn(answer.get(), areClientsServed ? clients.port : operators.port);
                return true;
            }
            if (!std::exchange(isStopping, true))
                fprintf(stderr, "Waiting until the node on port %u has stopped\n", clients.port);
        }
        throwErrorf(MSGAUD_user, -1, "The node on port %u does not stop", clients.port);
    }
    /// `answer` is that of "state" or "reload". Null is allowed.
    static bool isLeaving(const IPropertyTree *answer) { return answer && answer->readBool("Endpoint/State/@leaving"); }
    /// Returns whether the node runs another build than this program. If it does not answer, it may start again with
    /// this build.
    bool hasOtherEngine() const
    {
        constexpr unsigned patienceMs = 10000;
        Owned<IPropertyTree> answer = ask("getBuildVersion", patienceMs);
        const char *build = answer ? answer->queryText("Endpoint/version/@build") : nullptr;
        return answer && !(build && build == getBuildHash());
    }
    /// Returns the answer to a command, or null if no node has answered. A node that was started with an older
    /// configuration accepts commands on the port of its clients.
    Owned<IPropertyTree> ask(const char *command, unsigned ms) const
    {
        Owned<IPropertyTree> answer = askNewNode(command, ms);
        if (!answer && operators.port != clients.port)
            answer = ask(clients, command, ms);
        return answer;
    }

    /// For a node that has this configuration. While it starts, its clients' port may be there first, and would log the
    /// command as a failed request.
    Owned<IPropertyTree> askNewNode(const char *command, unsigned ms) const { return ask(operators, command, ms); }
    /// Returns whether somebody listens on the port for commands.
    bool hasCommandPort() const { return bool(connect(operators)); }

private:
    /// `state` is null if no node has answered.
    void checkIsOwn(const IPropertyTree *state, unsigned port) const
    {
        if (!state)
            throwErrorf(MSGAUD_user, -1,
                        "Port %u is in use by another program, or by a node with another configuration. Choose "
                        "another port with --port=N, or the node's configuration with --config=FILE",
                        port);
        StringBuffer own;
        const char *store = state->queryText("Endpoint/State/@store"); // null: the node refuses the command
        if (!store || !strcmp(store, getStorePlace(own).text()))
            return;
        if (*store == '/' && access(store, F_OK) != 0 && errno == ENOENT)
            throwErrorf(
                MSGAUD_user, -1,
                "The node on port %u no longer finds its store \"%s\": a folder was renamed or removed. Stop the "
                "node (Ctrl-C where it runs, or %s/control/closedown), and start ./run again",
                port, store, getCommandCall().c_str());
        throwErrorf(MSGAUD_user, -1,
                    "Port %u is in use by the node of another folder, whose store is \"%s\". The store of this "
                    "folder is \"%s\". Choose another port with --port=N",
                    port, store, own.text());
    }
    static std::string getAddress(const FarmOptions &farm)
    {
        StringBuffer host;
        if (farm.only.isNull() || farm.only == IpAddress("127.0.0.1"))
            host.append("localhost");
        else
            farm.only.getText(host);
        return (farm.tls ? "https://" : "http://") + std::string(host.text()) + ":" + std::to_string(farm.port);
    }
    /// Returns the options that curl needs to trust a certificate that no authority has signed.
    static std::string getCurlOptions(const FarmOptions &farm)
    {
        const char *secrets = getenv("QUIRN_SECRETS");
        return !farm.tls || !farm.selfSigned ? ""
                                             : std::string("--cacert ") + (secrets ? secrets : "/run/secrets/quirn") +
                                                   "/certificates/" + farm.issuer.get() + "/tls.crt ";
    }
    static Owned<IPropertyTree> ask(const FarmOptions &farm, const char *command, unsigned ms)
    {
        std::string reply;
        try {
            Owned<ISocket> socket(connect(farm));
            if (!socket)
                return {};
            if (farm.tls)
                socket = secure(farm, std::move(socket));
            const std::string request = std::string("GET /control/") + command + " HTTP/1.0\r\n\r\n";
            socket->write(size32_t(request.size()), request.data(), ms);
            char bytes[4096];
            for (;;)
                reply.append(bytes, socket->read(1, sizeof(bytes), bytes, ms));
        } catch (IException *e) { // the end of the reply is also reported in this way
            Owned<IException> closed(e);
        }
        const size_t body = reply.find("\r\n\r\n");
        if (!reply.starts_with("HTTP/") || body == reply.npos)
            return {};
        Owned<IPropertyTree> answer(tryPTreeFromXMLString(reply.size() - body - 4, reply.data() + body + 4));
        if (answer && !answer->queryChildNamed("Endpoint"))
            answer.clear();
        return answer;
    }
    /// Returns null if nobody listens. Throws if this cannot be found out, as with a node that is too busy to accept.
    static Owned<ISocket> connect(const FarmOptions &farm)
    {
        constexpr unsigned connectMs = 5000;
        const IpAddress host = farm.only.isNull() ? IpAddress("127.0.0.1") : farm.only;
        try {
            return Owned<ISocket>(connectSocket(SocketEndpoint(host, uint16_t(farm.port)), connectMs));
        } catch (ISocketException *e) {
            Owned<ISocketException> failure(e);
            if (e->errorCode() != SocketConnectFailed)
                throw failure.detach();
            return {};
        }
    }
    /// The certificate is not checked, because it has the name that the node's clients use. On this machine, no other
    /// program can listen on the port.
    static Owned<ISocket> secure(const FarmOptions &farm, Owned<ISocket> socket)
    {
        Owned<IPropertyTree> config;
        if (getSecretVersion("certificates", farm.issuer.get()))
            config.take(createIssuerTlsConfig(farm.issuer.get(), nullptr, true, true, false, false));
        else
            config.take(createSecureSocketConfig(farm.certificateFileName.get(), farm.privateKeyFileName.get(),
                                                 farm.passphrase.get(), false));
        config->writeBool("verify/@enable", false);
        Owned<ITlsContext> context(createTlsClientContext(config.get()));
        Owned<ITlsSocket> secured(context->wrap(socket.detach()));
        if (secured->handshakeAsClient(nullptr, false) < 0)
            throwError(MSGAUD_user, -1, "No TLS connection");
        return Owned<ISocket>(secured.detach());
    }

    FarmOptions clients{}, operators{}; // equal if there is one port for everything
};
