// OpenSSL only works in memory here. The socket below sends and receives the encrypted bytes. So its timeouts still
// work, and other threads can still shut it down.
//
// Only one thread at a time may use an SSL object, but a socket has a reader and a writer. So `tlsLock` is held while
// OpenSSL works in memory, and never while a thread waits for the network. Only the reader (or the handshake) receives
// bytes. Bytes are only sent by the thread that holds `sendLock`, in the order in which OpenSSL made them. If OpenSSL
// has to answer something that was read, the answer is sent with the next write.

#include "platform/securesocket/securesocket.h"
#include "platform/core/caught.h"
#include "platform/observe/log.h"
#include "platform/securesocket/tlssettings.h"
#include "platform/threads/deadline.h"
#include "platform/threads/lock.h"
#include "platform/tree/config.h"
#include "platform/tree/tree.h"
#include <algorithm>
#include <atomic>
#include <openssl/buffer.h>
#include <openssl/err.h>
#include <openssl/x509v3.h>

namespace {

constexpr size32_t networkBlock = 0x4400; // the largest TLS record, with its header
constexpr size_t keptRoom = 0x1000;       // room for encrypted bytes that an idle connection keeps
constexpr size32_t writeBlock = 0x10000;  // how many plain bytes are encrypted before some are sent
constexpr size_t mostUnsent = 0x40000;    // encrypted bytes, including the answers that wait for the next write

class TlsSocket final : public CInterfaceOf<ITlsSocket>
{
public:
    TlsSocket(ISocket *taken, const TlsSettings *settings)
        : below(taken), settings(settings), tls(settings->createConnection()), arrived(BIO_new(BIO_s_mem())),
          leaving(BIO_new(BIO_s_mem()))
    {
        if (!arrived || !leaving) {
            BIO_free(arrived);
            BIO_free(leaving);
            SSL_free(tls);
            throw std::bad_alloc();
        }
        BIO_set_mem_eof_return(arrived, -1); // an empty buffer means "not yet", not the end
        SSL_set_bio(tls, arrived, leaving);
    }
    ~TlsSocket() override
    {
        close();
        SSL_free(tls);
    }

    int handshakeAsServer(bool verbose, unsigned ms) override
    {
        if (!std::exchange(hasBegun, true))
            SSL_set_accept_state(tls);
        return handshake(verbose, ms);
    }
    int handshakeAsClient(const char *expectedHost, bool verbose, unsigned ms) override
    {
        SSL_set_connect_state(tls);
        if (expectedHost && *expectedHost)
            expectHost(expectedHost);
        return handshake(verbose, ms);
    }

    size32_t read(size32_t least, size32_t most, void *data, unsigned ms) override
    {
        REQUIRE(least >= 1 && least <= most);
        Deadline deadline(ms);
        size32_t done = 0;
        while (done < least) {
            size_t got = 0;
            if (decrypt(static_cast<byte *>(data) + done, most - done, got))
                done += size32_t(got);
            else
                receive(deadline.left());
        }
        return done;
    }
    void write(size32_t len, const void *data, unsigned ms) override
    {
        Deadline deadline(ms);
        LockScope sending(sendLock);
        for (size32_t done = 0; done < len;) {
            size32_t part = std::min(len - done, writeBlock);
            encrypt(part, static_cast<const byte *>(data) + done);
            send(deadline.left());
            done += part;
        }
        giveRoomBack();
    }
    size32_t writeSome(size32_t len, const void *data) override
    {
        LockScope sending(sendLock);
        size32_t done = 0;
        for (;;) {
            if (isCut && !sendCut())
                return done;
            done += std::exchange(plainAhead, 0);
            if (done >= len)
                break;
            const size32_t part = std::min(len - done, writeBlock);
            encrypt(part, static_cast<const byte *>(data) + done);
            takeOutgoing();
            plainAhead = part;
            isCut = true;
        }
        giveRoomBack();
        return done;
    }
    // The received bytes may be a message of the protocol and not data. Only decrypting them shows this.
    bool waitReadable(unsigned ms) override
    {
        Deadline deadline(ms);
        try {
            while (!hasData()) {
                if (!below->waitReadable(deadline.left()))
                    return false;
                receive(0);
            }
        } catch (ISocketException *e) {
            Owned<ISocketException> reason(e);
            if (e->errorCode() == SocketNotOpened)
                throw reason.detach();
            if (e->errorCode() == SocketTimeout)
                return false;
            // The next read reports the end.
        }
        return true;
    }
    void getPeer(SocketEndpoint &out) const override { below->getPeer(out); }
    void getLocal(SocketEndpoint &out) const override { below->getLocal(out); }
    void keepAlive() override { below->keepAlive(); }
    void shutdown() noexcept override
    {
        sayGoodbye();
        below->shutdown();
    }
    void close() noexcept override
    {
        sayGoodbye();
        below->close();
    }
    int queryHandle() const override { return below->queryHandle(); }

private:
    enum class State
    {
        beforeHandshake,
        open,
        ended // nothing more is sent, because one side has closed the connection or it is broken
    };

    void expectHost(const char *host)
    {
        X509_VERIFY_PARAM *rules = SSL_get0_param(tls);
        if (IpAddress().setNumeric(host)) {
            REQUIRE(X509_VERIFY_PARAM_set1_ip_asc(rules, host) == 1);
            return;
        }
        X509_VERIFY_PARAM_set_hostflags(rules, X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS);
        REQUIRE(X509_VERIFY_PARAM_set1_host(rules, host, 0) == 1);
        SSL_set_tlsext_host_name(tls, host);
    }

    int handshake(bool verbose, unsigned ms)
    {
        Deadline deadline(ms);
        StringBuffer reason;
        try {
            for (;;) {
                ERR_clear_error();
                int result = SSL_do_handshake(tls);
                int error = SSL_get_error(tls, result);
                if (result != 1 && error != SSL_ERROR_WANT_READ)
                    describeFailure(reason);
                {
                    LockScope sending(sendLock);
                    send(deadline.left()); // also sends the alert that tells the peer the reason
                }
                if (result == 1) {
                    state = State::open;
                    return 0;
                }
                if (error != SSL_ERROR_WANT_READ)
                    break;
                receive(deadline.left());
            }
        } catch (ISocketException *e) {
            Owned<ISocketException> owner(e);
            if (SSL_is_server(tls) && state != State::ended && e->errorCode() == SocketTimeout)
                return 1;
            if (reason.isEmpty())
                e->errorMessage(reason);
        }
        state = State::ended;
        if (verbose) {
            StringBuffer peer;
            SocketEndpoint endpoint;
            below->getPeer(endpoint);
            DBGLOG("TLS handshake with %s failed: %s", endpoint.getEndpointText(peer).text(), reason.text());
        }
        return -1;
    }
    void describeFailure(StringBuffer &reason) const
    {
        takeTlsError(reason);
        long verified = SSL_get_verify_result(tls);
        if (verified != X509_V_OK)
            reason.append(" (").append(X509_verify_cert_error_string(verified)).append(')');
    }

    /// Frees the memory of an empty buffer after a large message. Most connections are idle, and there may be many.
    static void giveRoomBack(BIO *buffer)
    {
        BUF_MEM *memory = nullptr;
        BIO_get_mem_ptr(buffer, &memory);
        if (BIO_ctrl_pending(buffer) || memory->max <= keptRoom)
            return;
        if (BUF_MEM *none = BUF_MEM_new())
            BIO_set_mem_buf(buffer, none, BIO_CLOSE);
    }

    // ---- Receiving. Only the reader calls these.

    // Returns false if more bytes from the network are needed.
    bool decrypt(void *data, size_t most, size_t &got)
    {
        LockScope block(tlsLock);
        ERR_clear_error();
        return SSL_read_ex(tls, data, most, &got) == 1 || checkReading();
    }
    bool hasData()
    {
        LockScope block(tlsLock);
        ERR_clear_error();
        byte first;
        size_t got;
        if (SSL_peek_ex(tls, &first, 1, &got) == 1 || checkReading())
            return true;
        giveRoomBack(arrived);
        return false;
    }
    /// Returns false if OpenSSL needs more bytes, and throws if there will be none.
    bool checkReading()
    {
        switch (SSL_get_error(tls, 0)) {
        case SSL_ERROR_WANT_READ:
            if (BIO_ctrl_pending(leaving) <= mostUnsent)
                return false;
            state = State::ended;
            throwSocketError(SocketClosedByPeer, "TLS: too many questions without data, from");
        case SSL_ERROR_ZERO_RETURN:
            throwSocketError(SocketClosedByPeer, "Connection was closed by");
        default: {
            state = State::ended;
            StringBuffer text("TLS: ");
            takeTlsError(text).append(", from");
            throwSocketError(SocketClosedByPeer, text.text());
        }
        }
    }
    void receive(unsigned ms)
    {
        byte block[networkBlock];
        size32_t got = below->read(1, sizeof(block), block, ms);
        LockScope guard(tlsLock);
        REQUIRE(BIO_write(arrived, block, int(got)) == int(got));
    }

    // ---- Sending

    void encrypt(size32_t len, const byte *data) NEEDS_LOCK(sendLock)
    {
        LockScope block(tlsLock);
        ERR_clear_error();
        size_t put = 0;
        if (state != State::open || SSL_write_ex(tls, data, len, &put) != 1 || put != len)
            throwSocketError(SocketBrokenPipe, "Could not write to");
    }
    bool takeOutgoing() NEEDS_LOCK(sendLock)
    {
        LockScope block(tlsLock);
        size_t waiting = BIO_ctrl_pending(leaving);
        outgoing.resize(waiting);
        cutAt = 0;
        if (waiting)
            REQUIRE(BIO_read(leaving, outgoing.data(), int(waiting)) == int(waiting));
        return waiting != 0;
    }
    /// Returns false if not all of it can be sent now.
    bool sendCut() NEEDS_LOCK(sendLock)
    {
        try {
            cutAt += below->writeSome(size32_t(outgoing.size() - cutAt), outgoing.data() + cutAt);
        } catch (...) {
            state = State::ended;
            throw;
        }
        isCut = cutAt < outgoing.size();
        return !isCut;
    }
    void giveRoomBack() NEEDS_LOCK(sendLock)
    {
        if (outgoing.capacity() <= keptRoom)
            return;
        outgoing = {};
        LockScope block(tlsLock);
        giveRoomBack(leaving);
    }
    void send(unsigned ms) NEEDS_LOCK(sendLock)
    {
        if (!takeOutgoing())
            return;
        try {
            below->write(size32_t(outgoing.size()), outgoing.data(), ms);
        } catch (...) {
            state = State::ended; // a record was cut, so the peer could not read anything after it
            throw;
        }
    }
    // Tells the peer that the connection was closed on purpose. Without this, a reply that ends with the connection
    // looks truncated. Does not wait.
    void sayGoodbye() noexcept
    {
        if (state != State::open || !sendLock.tryEnter())
            return;
        try {
            bool first = false;
            if (tlsLock.tryEnter()) {
                first = state.exchange(State::ended) == State::open;
                if (first)
                    SSL_shutdown(tls);
                ERR_clear_error();
                tlsLock.leave();
            }
            if (first && !isCut) // otherwise it would be in the middle of a record
                send(0);
        } catch (...) {
            dropCaught(); // the connection is broken, or its buffer is full
        }
        sendLock.leave();
    }

    [[noreturn]] void throwSocketError(SocketError code, const char *what) const
    {
        SocketEndpoint peer;
        below->getPeer(peer);
        StringBuffer text(what);
        peer.getEndpointText(text.append(": "));
        throw makeSocketError(code, text.text());
    }

    const Owned<ISocket> below;
    const Linked<const TlsSettings> settings; // the handshake needs its rules
    std::atomic<State> state{State::beforeHandshake};
    bool hasBegun = false; // whether a server has begun the handshake

    Mutex sendLock; // to be locked before tlsLock
    std::vector<byte> outgoing GUARDED_BY(sendLock);
    // After a write that did not wait: the rest of `outgoing`, and how many plain bytes it stands for. The caller will
    // pass these again.
    bool isCut GUARDED_BY(sendLock) = false;
    size_t cutAt GUARDED_BY(sendLock) = 0;
    size32_t plainAhead GUARDED_BY(sendLock) = 0;

    Mutex tlsLock;
    SSL *const tls;
    BIO *const arrived; // `tls` owns both
    BIO *const leaving;
};

class ClientContext final : public CInterfaceOf<ITlsContext>
{
public:
    explicit ClientContext(const IPropertyTree *config) : settings(new TlsSettings(config, false)) {}
    ITlsSocket *wrap(ISocket *taken) override
    {
        Owned<ISocket> socket(taken);
        return new TlsSocket(socket.detach(), settings.get());
    }

private:
    const Owned<const TlsSettings> settings;
};

class ServerContext final : public CInterfaceOf<ITlsContext>
{
public:
    explicit ServerContext(const ISyncedPropertyTree *config)
        : config(config), version(config ? config->getVersion() : 0), settings(load())
    {
    }
    ITlsSocket *wrap(ISocket *taken) override
    {
        Owned<ISocket> socket(taken);
        Linked<const TlsSettings> present = getSettings();
        return new TlsSocket(socket.detach(), present.get());
    }

private:
    const TlsSettings *load() const
    {
        Owned<IPropertyTree> tree(config ? config->getTree() : nullptr);
        return new TlsSettings(tree.get(), true);
    }
    Linked<const TlsSettings> getSettings()
    {
        LockScope block(lock);
        unsigned present = config ? config->getVersion() : 0;
        if (present != version) {
            try {
                settings.take(load());
            } catch (IException *e) {
                Owned<IException> reason(e);
                logException(MCoperatorWarning, e,
                             "The renewed certificate cannot be used: the previous one stays in use");
            }
            version = present;
        }
        return Linked<const TlsSettings>(settings.get());
    }

    const Linked<const ISyncedPropertyTree> config;
    Mutex lock;
    unsigned version GUARDED_BY(lock);
    Owned<const TlsSettings> settings GUARDED_BY(lock);
};

} // namespace

ITlsContext *createTlsServerContext(const ISyncedPropertyTree *config) { return new ServerContext(config); }
ITlsContext *createTlsClientContext(const IPropertyTree *config) { return new ClientContext(config); }
