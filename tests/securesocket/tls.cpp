/*
 * Runs TLS servers and clients against each other over loopback sockets and checks the data they
 * carry, whom they accept, and how they fail. The fixture makes an authority, two certificates
 * signed by it and a self-signed stranger once for the whole suite, as files that the
 * configurations refer to. Most tests turn configurations into contexts and let Pair do both
 * handshakes, then look at its results or use its sockets. Errors of reads, writes and
 * configurations are compared through codeOf, which gives 0 if nothing was thrown.
 */
#include "platform/core/hash.h"
#include "platform/securesocket/securesocket.h"
#include "platform/tree/config.h"
#include "platform/tree/tree.h"
#include "tests/kit/errors.h"
#include "tests/securesocket/certificates.h"
#include <csignal>
#include <ctime>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <openssl/ssl.h>
#include <thread>

namespace {

namespace fs = std::filesystem;

class Tls : public testing::Test
{
protected:
    static void SetUpTestSuite()
    {
        std::string pattern = (fs::temp_directory_path() / "quirn-tls-XXXXXX").string();
        // mkdtemp replaces the X characters in place, so it needs a buffer that it may write to.
        directory = mkdtemp(pattern.data());
        Certificate authority("authority", nullptr, nullptr), stranger("stranger", nullptr, nullptr);
        authority.write(file("ca"));
        stranger.write(file("stranger"));
        stranger.writeKey(file("stranger.key"));
        for (const char *name : {"server", "client"}) {
            // Both get the same alternative names, so either can serve as localhost or 127.0.0.1.
            // Their common names differ, which is what the tests with trusted_peers rely on.
            Certificate signedOne(name, "DNS:localhost,IP:127.0.0.1", &authority);
            signedOne.write(file(name));
            signedOne.writeKey(file(name) + ".key");
            signedOne.writeKey(file(name) + ".locked", "open sesame");
        }
    }
    static void TearDownTestSuite() { fs::remove_all(directory); }

    static std::string file(const std::string &name) { return directory + "/" + name; }

    // A null certificate gives empty paths, for a side that shows none. The last argument of
    // createSecureSocketConfig is a bool, so a non-null authority switches the check of the peer
    // on, and its path is then written into the tree.
    static Owned<IPropertyTree> config(const char *certificate, const char *authority)
    {
        std::string path = certificate ? file(certificate) : "", key = certificate ? path + ".key" : "";
        Owned<IPropertyTree> tree(createSecureSocketConfig(path.c_str(), key.c_str(), nullptr, authority));
        if (authority)
            tree->writeText("verify/ca_certificates/@path", file(authority).c_str());
        return tree;
    }
    static Owned<ITlsContext> serverContext(Owned<IPropertyTree> tree)
    {
        Owned<ISyncedPropertyTree> synced(createSyncedPropertyTree(tree.detach()));
        return Owned<ITlsContext>(createTlsServerContext(synced.get()));
    }

    // Wraps two connected sockets and does both handshakes before the constructor returns. Each
    // side waits for messages of the other, so the server runs in a thread of its own; after the
    // join both results can be read without a lock.
    struct Pair
    {
        Pair(ITlsContext &serverSide, ITlsContext &clientSide, const char *host)
        {
            ConnectedSockets plain;
            server.take(serverSide.wrap(plain.server.detach()));
            client.take(clientSide.wrap(plain.client.detach()));
            std::thread other([&] { serverResult = server->handshakeAsServer(false, 5000); });
            clientResult = client->handshakeAsClient(host, false, 5000);
            other.join();
        }
        Owned<ITlsSocket> server, client;
        int serverResult = 0, clientResult = 0;
    };

    static inline std::string directory;
};

TEST_F(Tls, CarriesBothWaysAtOnceAndTellsTheEnd)
{
    Owned<ITlsContext> serverSide = serverContext(config("server", nullptr));
    Owned<ITlsContext> clientSide(createTlsClientContext(config(nullptr, "ca").get()));
    Pair pair(*serverSide, *clientSide, "localhost");
    ASSERT_EQ(pair.serverResult, 0);
    ASSERT_EQ(pair.clientResult, 0);

    // Messages of the protocol itself have come by now, but no data.
    EXPECT_FALSE(pair.client->waitReadable(50));
    // The read must run into its 20 ms timeout instead of taking those messages for data.
    EXPECT_EQ(codeOf([&] {
                  byte one;
                  pair.client->read(1, 1, &one, 20);
              }),
              SocketTimeout);

    // Both sides send 5,000,000 bytes at once, more than socket buffers usually take, so a write
    // may stall until the other side reads. Hence two writers and two readers, one of them this
    // thread.
    std::string sent(5000000, 0);
    // The bytes vary with their position, so that lost, repeated or swapped pieces show. Byte 1,
    // for example, is 2654435761 >> 13 = 324027, whose low eight bits are 187.
    for (size_t i = 0; i < sent.size(); i++)
        sent[i] = char(i * 2654435761u >> 13);
    auto write = [&](ITlsSocket &socket) { socket.write(size32_t(sent.size()), sent.data(), 20000); };
    auto check = [&](ITlsSocket &socket) {
        std::string got(sent.size(), 0);
        // Minimum and maximum are both the full size, so the read returns only when all has come.
        EXPECT_EQ(socket.read(size32_t(got.size()), size32_t(got.size()), got.data(), 20000), got.size());
        EXPECT_TRUE(got == sent);
    };
    std::thread threads[] = {std::thread(write, std::ref(*pair.server)), std::thread(write, std::ref(*pair.client)),
                             std::thread(check, std::ref(*pair.server))};
    check(*pair.client);
    for (std::thread &thread : threads)
        thread.join();

    // One record, taken in two reads: the second half is no longer on the network.
    pair.client->write(2, "ab", 1000);
    char byteOf[2];
    pair.server->read(1, 1, byteOf, 1000);
    // waitReadable has to count bytes that are already decrypted. If it asked only the network, a
    // caller could wait for data that it already has.
    EXPECT_TRUE(pair.server->waitReadable(0));
    pair.server->read(1, 1, byteOf + 1, 1000);
    EXPECT_EQ(std::string(byteOf, 2), "ab");

    pair.client->write(3, "bye", 1000);
    pair.client->close();
    char last[8];
    EXPECT_EQ(pair.server->read(1, 8, last, 1000), 3u);
    // The end of the connection counts as readable, and the next read then reports it as an error.
    EXPECT_TRUE(pair.server->waitReadable(1000));
    EXPECT_EQ(codeOf([&] { pair.server->read(1, 8, last, 1000); }), SocketClosedByPeer);
}

TEST_F(Tls, TellsOfACertificateThatHasExpired)
{
    const long day = 24 * 3600;
    // Valid until ten days ago.
    const Certificate old("old", nullptr, nullptr, -10 * day);
    old.write(file("old"));
    old.writeKey(file("old.key"));
    char date[16];
    const time_t end = time(nullptr) - 10 * day;
    // The message gives the day in UTC, hence gmtime.
    strftime(date, sizeof(date), "%Y-%m-%d", gmtime(&end));
    testing::internal::CaptureStderr();
    serverContext(config("server", nullptr));
    EXPECT_EQ(testing::internal::GetCapturedStderr().find("expired"), std::string::npos);
    testing::internal::CaptureStderr();
    // The expired certificate brings a message on stderr but no exception, so the context is still
    // made.
    serverContext(config("old", nullptr));
    EXPECT_NE(
        testing::internal::GetCapturedStderr().find("the certificate of \"old\" has expired on " + std::string(date)),
        std::string::npos);
}

TEST_F(Tls, ShutdownWakesTheReader)
{
    Owned<ITlsContext> serverSide = serverContext(config("server", nullptr));
    Owned<ITlsContext> clientSide(createTlsClientContext(config(nullptr, "ca").get()));
    Pair pair(*serverSide, *clientSide, nullptr);
    std::thread stopper([&] {
        // Gives the reader time to block first.
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        pair.server->shutdown();
    });
    byte one;
    // This read has no timeout argument; the shutdown from the other thread must end it, with a
    // code that differs from that of a peer's close.
    EXPECT_EQ(codeOf([&] { pair.server->read(1, 1, &one); }), SocketNotOpened);
    stopper.join();
}

// The client asks for new keys again and again but never reads the answers. They pile up on the
// server's side, which has to end the connection within its read instead of holding ever more of
// them.
TEST_F(Tls, EndsWhenTooManyAnswersWait)
{
    Owned<ITlsContext> context = serverContext(config("server", nullptr));
    ConnectedSockets plain;
    Owned<ITlsSocket> server(context->wrap(plain.server.detach()));
    // Plain OpenSSL takes the client's part here. Only the handle is copied; plain keeps the
    // socket open until after the join.
    std::thread client([handle = plain.client->queryHandle()] {
        // Writing to a connection that the server has ended would otherwise kill the whole test
        // process.
        signal(SIGPIPE, SIG_IGN);
        fcntl(handle, F_SETFL, 0); // it waits
        const std::unique_ptr<SSL_CTX, void (*)(SSL_CTX *)> rules(SSL_CTX_new(TLS_client_method()), SSL_CTX_free);
        const std::unique_ptr<SSL, void (*)(SSL *)> tls(SSL_new(rules.get()), SSL_free);
        SSL_set_fd(tls.get(), handle);
        SSL_set_connect_state(tls.get());
        // The first call does the handshake, and each later one sends the key update asked for in
        // the round before. The loop ends when sending fails.
        while (SSL_do_handshake(tls.get()) == 1)
            SSL_key_update(tls.get(), SSL_KEY_UPDATE_REQUESTED); // which the server has to answer
    });
    EXPECT_EQ(server->handshakeAsServer(false, 5000), 0);
    byte one;
    EXPECT_EQ(codeOf([&] { server->read(1, 1, &one, 20000); }), SocketClosedByPeer);
    // Closing comes before the join, because the client may be blocked in a write that ends only
    // when its peer is gone.
    server->close();
    client.join();
}

TEST_F(Tls, BelievesOnlyWhomItShould)
{
    struct Case
    {
        const char *what;
        // A null host means that the client doesn't check the name.
        const char *server, *clientAuthority, *host; // what the client meets and expects
        // Lets the client accept a certificate signed by itself. It doesn't help one signed by an
        // authority that the client doesn't know.
        bool selfSigned;
        // trusted is a list of common names separated by commas, where case and blanks around a
        // name don't count; the word anyone admits every peer whose certificate is valid.
        const char *client, *serverAuthority, *trusted; // what the server asks for; null authority: nothing
        bool clientAccepts, serverAccepts;
    };
    const Case cases[] = {
        {"signed", "server", "ca", nullptr, false, nullptr, nullptr, nullptr, true, true},
        {"by address", "server", "ca", "127.0.0.1", false, nullptr, nullptr, nullptr, true, true},
        {"other name", "server", "ca", "example.com", false, nullptr, nullptr, nullptr, false, false},
        {"other address", "server", "ca", "127.0.0.2", false, nullptr, nullptr, nullptr, false, false},
        {"other authority", "server", "stranger", nullptr, false, nullptr, nullptr, nullptr, false, false},
        {"self-signed", "stranger", "ca", nullptr, false, nullptr, nullptr, nullptr, false, false},
        {"self-signed, accepted", "stranger", "ca", nullptr, true, nullptr, nullptr, nullptr, true, true},
        {"unknown authority, self-signed ones accepted", "server", "stranger", nullptr, true, nullptr, nullptr, nullptr,
         false, false},
        {"mutual", "server", "ca", nullptr, false, "client", "ca", nullptr, true, true},
        {"mutual, trusted", "server", "ca", nullptr, false, "client", "ca", "other, CLIENT", true, true},
        {"mutual, anyone", "server", "ca", nullptr, false, "client", "ca", "other,anyone", true, true},
        // The client has finished when the server reads its certificate, and learns it with its first read.
        {"mutual, not trusted", "server", "ca", nullptr, false, "client", "ca", "other", true, false},
        {"mutual, stranger", "server", "ca", nullptr, false, "stranger", "ca", nullptr, true, false},
        {"mutual, none", "server", "ca", nullptr, false, nullptr, "ca", nullptr, true, false},
    };
    for (const Case &test : cases) {
        Owned<IPropertyTree> serverTree = config(test.server, test.serverAuthority);
        if (test.trusted)
            serverTree->writeText("verify/trusted_peers", test.trusted);
        Owned<IPropertyTree> clientTree = config(test.client, test.clientAuthority);
        clientTree->writeBool("verify/@accept_selfsigned", test.selfSigned);
        Owned<ITlsContext> serverSide = serverContext(std::move(serverTree));
        Owned<ITlsContext> clientSide(createTlsClientContext(clientTree.get()));
        Pair pair(*serverSide, *clientSide, test.host);
        // Only the sign counts: a failed handshake gives a negative result.
        EXPECT_EQ(pair.clientResult >= 0, test.clientAccepts) << test.what;
        EXPECT_EQ(pair.serverResult >= 0, test.serverAccepts) << test.what;
    }
}

TEST_F(Tls, BadHandshakesFailWithoutException)
{
    Owned<ITlsContext> context = serverContext(config("server", nullptr));
    for (const char *sent : {"", "GET / HTTP/1.1\r\nHost: x\r\n\r\n"}) {
        ConnectedSockets plain;
        plain.client->write(size32_t(strlen(sent)), sent);
        Owned<ITlsSocket> server(context->wrap(plain.server.detach()));
        // A client that stays silent for the 100 ms gives 1, one that sends something other than
        // TLS gives -1.
        EXPECT_EQ(server->handshakeAsServer(true, 100), *sent ? -1 : 1) << sent;
        // After either failure a write must throw, so that nothing goes out unencrypted.
        EXPECT_EQ(codeOf([&] { server->write(1, "x", 100); }), SocketBrokenPipe);
    }
    ConnectedSockets plain;
    plain.client->close();
    EXPECT_LT(Owned<ITlsSocket>(context->wrap(plain.server.detach()))->handshakeAsServer(false, 5000), 0);
}

TEST_F(Tls, RefusesBadConfigurations)
{
    std::string open = file("open.key");
    fs::copy_file(file("server.key"), open, fs::copy_options::overwrite_existing);
    // The key itself is good and fits the certificate, but others may read the file, and that
    // alone must make it refused.
    fs::permissions(open, fs::perms::others_read, fs::perm_options::add);
    const struct
    {
        const char *certificate, *key, *passphrase;
        // The bad cases are an empty or wrong passphrase, a key of another certificate, a key file
        // open to others, missing files, and a key where the certificate should be.
        bool good;
    } cases[] = {{"server", "server.key", nullptr, true},     {"server", "server.locked", "open sesame", true},
                 {"server", "server.locked", "", false},      {"server", "server.locked", "wrong", false},
                 {"server", "client.key", nullptr, false},    {"server", "open.key", nullptr, false},
                 {"server", "missing", nullptr, false},       {"missing", "server.key", nullptr, false},
                 {"server.key", "server.key", nullptr, false}};
    for (auto &test : cases) {
        Owned<IPropertyTree> tree(
            createSecureSocketConfig(file(test.certificate).c_str(), file(test.key).c_str(), test.passphrase, false));
        EXPECT_EQ(codeOf([&] { serverContext(std::move(tree)); }), test.good ? 0 : errorTlsConfig)
            << test.certificate << ' ' << test.key;
    }
    // A missing configuration is reported in the same way as a bad one.
    EXPECT_EQ(codeOf([] { Owned<ITlsContext>(createTlsServerContext(nullptr)); }), errorTlsConfig);
}

// A configuration that a test can replace while a context is using it. renew sets the tree and
// raises the version, by which a user can tell that it changed. There is no lock, so it may be
// called only between connections.
class RenewedConfig final : public CInterfaceOf<ISyncedPropertyTree>
{
public:
    explicit RenewedConfig(Owned<IPropertyTree> first) : tree(std::move(first)) {}
    // Returns a link of its own, so a caller's tree stays alive after renew has replaced it.
    IPropertyTree *getTree() const override { return tree.getLink(); }
    bool isValid() const override { return true; }
    unsigned getVersion() const override { return version; }
    void renew(Owned<IPropertyTree> next)
    {
        tree = std::move(next);
        ++version;
    }

private:
    Owned<IPropertyTree> tree;
    unsigned version = 1;
};

TEST_F(Tls, NewConnectionsGetTheRenewedCertificate)
{
    Owned<RenewedConfig> synced(new RenewedConfig(config("server", nullptr)));
    Owned<ITlsContext> serverSide(createTlsServerContext(synced.get()));
    Owned<IPropertyTree> onlyNew = config(nullptr, "ca");
    // The client admits only the common name client, so its result shows which certificate the
    // server presented.
    onlyNew->writeText("verify/trusted_peers", "client");
    Owned<ITlsContext> clientSide(createTlsClientContext(onlyNew.get()));
    EXPECT_LT(Pair(*serverSide, *clientSide, nullptr).clientResult, 0);
    synced->renew(config("client", nullptr));
    // The same server context now presents the new certificate, without being made again.
    EXPECT_EQ(Pair(*serverSide, *clientSide, nullptr).clientResult, 0);
    synced->renew(config("missing", nullptr));
    // The renewed configuration names files that don't exist, so the server must go on with the
    // last certificate that it could load.
    EXPECT_EQ(Pair(*serverSide, *clientSide, nullptr).clientResult, 0);
}

TEST_F(Tls, IssuersComeFromTheSecretStore)
{
    // The store has one directory for each issuer. bare gets a certificate and a key but no
    // ca.crt.
    for (const char *issuer : {"local", "bare"})
        fs::create_directories(file("secrets/certificates/") + issuer);
    for (auto [from, to] : {std::pair{"server", "local/tls.crt"},
                            {"server.key", "local/tls.key"},
                            {"ca", "local/ca.crt"},
                            {"server", "bare/tls.crt"},
                            {"server.key", "bare/tls.key"}}) {
        std::string target = file("secrets/certificates/") + to;
        fs::copy_file(file(from), target);
        // Leaves only the owner's right to read, since the keys are among these files.
        fs::permissions(target, fs::perms::owner_read);
    }
    setenv("QUIRN_SECRETS", file("secrets").c_str(), 1);
    // An issuer without a directory gives an object that says it isn't valid, not a null pointer.
    Owned<ISyncedPropertyTree> unknown(getIssuerTlsSyncedConfig("public", nullptr, false));
    EXPECT_FALSE(unknown->isValid());

    Owned<ISyncedPropertyTree> local(getIssuerTlsSyncedConfig("local", nullptr, false));
    ASSERT_TRUE(local->isValid());
    Owned<ITlsContext> serverSide(createTlsServerContext(local.get()));
    Owned<IPropertyTree> peer(createIssuerTlsConfig("local", nullptr, true, false, true, false));
    Owned<ITlsContext> member(createTlsClientContext(peer.get()));
    Pair mutual(*serverSide, *member, nullptr);
    EXPECT_EQ(mutual.clientResult, 0);
    EXPECT_EQ(mutual.serverResult, 0);
    // This client knows the authority but shows no certificate of its own, so the server must turn
    // it away. Only the server's result is checked, as the client may have finished before that.
    Owned<ITlsContext> outsider(createTlsClientContext(config(nullptr, "ca").get()));
    EXPECT_LT(Pair(*serverSide, *outsider, nullptr).serverResult, 0);

    for (const bool checksNobody : {true, false}) { // without authorities, it could only let in everybody
        Owned<ISyncedPropertyTree> bare(getIssuerTlsSyncedConfig("bare", nullptr, checksNobody));
        EXPECT_EQ(codeOf([&] { Owned<ITlsContext>(createTlsServerContext(bare.get())); }),
                  checksNobody ? 0 : errorTlsConfig);
    }
    // The variable belongs to the whole process and would reach the tests that follow.
    unsetenv("QUIRN_SECRETS");
}

} // namespace
