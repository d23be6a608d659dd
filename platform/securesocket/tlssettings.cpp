/*
 * Turns a configuration tree into an OpenSSL context that many connections share. The constructor
 * first loads the own certificate, chain and key, from files or from the secret store, and then
 * the rules for peers: whether they are verified, which authorities count and which names are
 * accepted. During a handshake, OpenSSL calls back into checkPeer, which finds the settings
 * through the context and applies those rules. Loading steps report failures through one function
 * that adds OpenSSL's recorded error, so the code clears that error queue wherever an expected
 * error would otherwise end up in a later message.
 */
#include "platform/securesocket/tlssettings.h"
#include "platform/core/buffer.h"
#include "platform/core/containers.h"
#include "platform/core/descriptor.h"
#include "platform/core/text.h"
#include "platform/io/secret.h"
#include "platform/observe/log.h"
#include "platform/securesocket/securesocket.h"
#include "platform/tree/tree.h"
#include <fcntl.h>
#include <memory>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>
#include <sys/stat.h>

namespace {

// The function is part of the type, so the deleter has no state. unique_ptr does not call it for
// null.
template <auto free> struct FreeBy
{
    template <class T> void operator()(T *object) const { free(object); }
};
using OwnedBio = std::unique_ptr<BIO, FreeBy<BIO_free>>;
using OwnedCertificate = std::unique_ptr<X509, FreeBy<X509_free>>;
using OwnedKey = std::unique_ptr<EVP_PKEY, FreeBy<EVP_PKEY_free>>;
using OwnedNames = std::unique_ptr<GENERAL_NAMES, FreeBy<GENERAL_NAMES_free>>;

// Adds OpenSSL's oldest error in parentheses if there is one, for example "TLS configuration:
// cannot read certificate a.pem (No such file or directory)". A null or empty name is left out.
[[noreturn]] void throwConfigError(const char *what, const char *name)
{
    StringBuffer text(what);
    if (name && *name)
        text.append(' ').append(name);
    if (ERR_peek_error())
        takeTlsError(text.append(" (")).append(')');
    throwErrorf(MSGAUD_operator, errorTlsConfig, "TLS configuration: %s", text.text());
}

// A value from the secret store, which is erased when this object is destroyed.
class SecretText
{
public:
    SecretText(const char *issuer, const char *key) : known(getSecret(bytes, "certificates", issuer, key)) {}
    ~SecretText()
    {
        // A plain memset before the memory is released could be optimized away; OPENSSL_cleanse is
        // not.
        if (bytes.length())
            OPENSSL_cleanse(const_cast<uint8_t *>(bytes.toByteArray()), bytes.length());
    }
    SecretText(const SecretText &) = delete;
    SecretText &operator=(const SecretText &) = delete;
    explicit operator bool() const { return known; }
    // The BIO reads from `bytes` without a copy, so it must not outlive this object.
    OwnedBio open() const { return OwnedBio(BIO_new_mem_buf(bytes.toByteArray(), int(bytes.length()))); }

private:
    // Has to be declared before `known`, whose initializer fills it.
    MemoryBuffer bytes;
    const bool known;
};

// Without this function, OpenSSL would ask for the passphrase on a terminal.
int givePassphrase(char *out, int room, int, void *passphrase)
{
    auto *text = static_cast<const char *>(passphrase);
    size_t length = text ? strlen(text) : 0;
    // Fails the read instead of trying a truncated passphrase.
    if (length > size_t(room))
        return -1;
    // memcpy must not get a null pointer, even for a length of 0.
    memcpy(out, text ? text : "", length);
    return int(length);
}

// Ignores case, but otherwise needs the whole name: "Node1" matches "node1", while "node1.local"
// fails on its length. A `*` is an ordinary character here. Comparing the lengths first also means
// that a zero byte inside the certificate's name cannot cut it short and make it match.
bool hasName(const ASN1_STRING *text, const std::string &name)
{
    return text && size_t(ASN1_STRING_length(text)) == name.size() &&
           !strncasecmp(reinterpret_cast<const char *>(ASN1_STRING_get0_data(text)), name.c_str(), name.size());
}

} // namespace

StringBuffer &takeTlsError(StringBuffer &out)
{
    unsigned long error = ERR_get_error();
    const char *reason = ERR_reason_error_string(error);
    // System errors have no reason string in OpenSSL; their reason code is an errno value, which
    // is translated here. An empty queue gives error 0 and so "unknown reason".
    out.append(reason                             ? reason
               : error && ERR_SYSTEM_ERROR(error) ? strerrordesc_np(ERR_GET_REASON(error))
                                                  : "unknown reason");
    ERR_clear_error();
    return out;
}

TlsSettings::TlsSettings(const IPropertyTree *config, bool isServer)
    : context(SSL_CTX_new(isServer ? TLS_server_method() : TLS_client_method()))
{
    REQUIRE(context != nullptr);
    // Errors left by earlier work of this thread would otherwise appear in the messages of
    // throwConfigError.
    ERR_clear_error();
    // Owns the empty tree that replaces a null configuration, and has to live as long as `config`
    // is used. A server cannot start from it, because loadIdentity demands a certificate.
    Owned<IPropertyTree> none;
    if (!config) {
        none.take(createPTree("tls"));
        config = none.get();
    }
    try {
        SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION);
        SSL_CTX_set_options(context, SSL_OP_NO_RENEGOTIATION | SSL_OP_NO_COMPRESSION);
        SSL_CTX_set_mode(context, SSL_MODE_RELEASE_BUFFERS); // there are many kept-alive connections, and most are idle
        // checkPeer gets back to this object through this pointer. Each SSL object keeps the
        // context alive, but not these settings, so whoever uses a connection has to hold a
        // reference to them during the handshake.
        SSL_CTX_set_app_data(context, this);
        loadIdentity(*config, isServer);
        loadRules(*config, isServer);
    } catch (...) {
        // The destructor does not run if the constructor throws, so the context has to be freed
        // here.
        SSL_CTX_free(context);
        throw;
    }
}

// The caller owns the result and has to release it with SSL_free.
SSL *TlsSettings::createConnection() const
{
    SSL *connection = SSL_new(context);
    if (!connection)
        throw std::bad_alloc();
    return connection;
}

// ---- Who we are ----------------------------------------------------------------------------------------------------

void TlsSettings::loadIdentity(const IPropertyTree &config, bool isServer)
{
    // An issuer takes precedence: with one, the file names in the tree are not looked at.
    const char *issuer = config.queryAttribute("@issuer");
    if (issuer && *issuer)
        return loadIssuerIdentity(issuer, isServer);

    const char *certificateFile = config.queryText("certificate");
    const char *keyFile = config.queryText("privatekey");
    if (!certificateFile || !*certificateFile) {
        // A client may go without a certificate; it then has none to show if the server asks.
        if (isServer)
            throwConfigError("a server needs a certificate", nullptr);
        return;
    }
    OwnedBio certificates(BIO_new_file(certificateFile, "r"));
    if (!certificates)
        throwConfigError("cannot read certificate", certificateFile);
    // Without a key file, the key is expected in the certificate file, which is opened a second
    // time and so read from its start. O_NONBLOCK keeps open from hanging if the path is a named
    // pipe without a writer.
    Descriptor key(::open(keyFile && *keyFile ? keyFile : certificateFile, O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat info;
    // Asks the open descriptor rather than the path, so the permissions belong to the very file
    // that is read below.
    if (key.query() < 0 || fstat(key.query(), &info) != 0)
        throwConfigError("cannot read private key", keyFile);
    // Looks at the bits for others, not at those of the group: mode 0640 passes, 0644 is refused.
    if (info.st_mode & (S_IROTH | S_IWOTH))
        throwConfigError("private key can be read or written by others:", keyFile);
    // BIO_NOCLOSE, because the descriptor still belongs to `key`.
    useIdentity(certificates.get(), OwnedBio(BIO_new_fd(key.query(), BIO_NOCLOSE)).get(),
                config.queryText("passphrase"));
}

void TlsSettings::loadIssuerIdentity(const char *issuer, bool isServer)
{
    // Both secrets have to outlive the BIOs opened on them below. If both are missing, a client
    // continues without an identity, but a server fails. One without the other is an error for
    // either.
    SecretText certificates(issuer, "tls.crt"), key(issuer, "tls.key");
    if (certificates && key)
        useIdentity(certificates.open().get(), key.open().get(), nullptr);
    else if (isServer || certificates || key)
        throwConfigError("no certificate and key for issuer", issuer);
}

/// Logs a warning, because peers that check the certificate will refuse it.
static void warnOfExpiry(const X509 &certificate)
{
    const ASN1_TIME *end = X509_get0_notAfter(&certificate);
    // The result is negative once the end has passed. It is 0 if the time cannot be interpreted,
    // and then there is no warning.
    if (X509_cmp_current_time(end) >= 0)
        return;
    // Stays empty if the subject has no common name.
    char name[256] = "";
    X509_NAME_get_text_by_NID(X509_get_subject_name(&certificate), NID_commonName, name, sizeof(name));
    tm expired{};
    ASN1_TIME_to_tm(end, &expired);
    // The tm structure counts years from 1900 and months from 0.
    logOperatorWarning("TLS: the certificate of \"%s\" has expired on %04d-%02d-%02d", name, expired.tm_year + 1900,
                       expired.tm_mon + 1, expired.tm_mday);
}

// Expects the own certificate first in the text, followed by those that issued it. With three
// certificates, the first becomes the identity, two go into the chain, and the fourth read fails
// and ends the loop.
void TlsSettings::useIdentity(BIO *certificates, BIO *key, const char *passphrase)
{
    OwnedCertificate own(PEM_read_bio_X509_AUX(certificates, nullptr, givePassphrase, nullptr));
    if (!own || SSL_CTX_use_certificate(context, own.get()) != 1)
        throwConfigError("not a certificate", nullptr);
    warnOfExpiry(*own);
    while (X509 *issuing = PEM_read_bio_X509(certificates, nullptr, givePassphrase, nullptr))
        if (SSL_CTX_add0_chain_cert(context, issuing) != 1) {
            // OpenSSL takes over the certificate only if the call succeeds, so it is still ours
            // here.
            X509_free(issuing);
            throwConfigError("bad certificate chain", nullptr);
        }
    // The loop also stops at a damaged certificate, and just the kind of error tells this from the
    // end.
    if (ERR_GET_REASON(ERR_peek_last_error()) != PEM_R_NO_START_LINE) // this error means the end of the text
        throwConfigError("bad certificate chain", nullptr);
    ERR_clear_error();
    // The callback takes a plain void pointer; givePassphrase does not write through it.
    OwnedKey owned(PEM_read_bio_PrivateKey(key, nullptr, givePassphrase, const_cast<char *>(passphrase)));
    if (!owned)
        throwConfigError("cannot use private key", nullptr);
    if (SSL_CTX_use_PrivateKey(context, owned.get()) != 1)
        throwConfigError("private key does not match", nullptr);
}

// ---- Whom we trust -------------------------------------------------------------------------------------------------

void TlsSettings::loadRules(const IPropertyTree &config, bool isServer)
{
    StringArray trusted;
    splitList(config.queryText("verify/trusted_peers"), ',', trusted, true);
    for (unsigned i = 0; i < trusted.length(); i++)
        trustedPeers.emplace_back(trusted.item(i));
    // A single "anyone" lifts the whole restriction: "node1,anyone" leaves an empty list, which
    // isTrusted takes as no limit. The loop has to stop after clear, which invalidates its
    // iterators.
    for (const std::string &name : trustedPeers)
        if (equalNoCase(name.c_str(), "anyone")) {
            trustedPeers.clear();
            break;
        }
    acceptSelfSigned = config.readBool("verify/@accept_selfsigned");

    // Without verification, no authorities are loaded, so a wrong path to them goes unnoticed.
    if (!config.readBool("verify/@enable", !isServer)) {
        if (!trustedPeers.empty())
            logOperatorWarning("TLS: trusted_peers has no effect, because verify.enable is false");
        SSL_CTX_set_verify(context, SSL_VERIFY_NONE, nullptr);
        return;
    }
    loadAuthorities(config, isServer);
    // The second flag matters for servers, where it refuses clients that send no certificate;
    // OpenSSL ignores it for clients.
    SSL_CTX_set_verify(context, SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, checkPeer);
    // A resumed session was verified by this same context.
    static const byte sessions[] = "quirn";
    // A server that verifies clients needs this value, or OpenSSL fails the handshake when a
    // client tries to resume a session. The terminating zero is not part of it, which leaves 5
    // bytes.
    SSL_CTX_set_session_id_context(context, sessions, sizeof(sessions) - 1);
}

// Uses the first source that applies: the configured path, then the issuer's own authorities, then
// those of the system.
void TlsSettings::loadAuthorities(const IPropertyTree &config, bool isServer)
{
    const char *path = config.queryText("verify/ca_certificates/@path");
    if (path && *path) {
        struct stat info;
        // A path that does not exist counts as a file, and the load below then reports it.
        bool isDirectory = stat(path, &info) == 0 && S_ISDIR(info.st_mode);
        if ((isDirectory ? SSL_CTX_load_verify_dir(context, path) : SSL_CTX_load_verify_file(context, path)) != 1)
            throwConfigError("cannot read certificate authorities", path);
        return;
    }
    const char *issuer = config.queryAttribute("@issuer");
    if (issuer && *issuer && config.readBool("verify/@use_authority", true)) {
        SecretText authorities(issuer, "ca.crt");
        if (authorities) {
            OwnedBio text = authorities.open();
            unsigned count = 0;
            // The store takes its own reference, so each certificate can be released after its
            // turn. One that was added is enough.
            while (OwnedCertificate authority{PEM_read_bio_X509(text.get(), nullptr, givePassphrase, nullptr)})
                count += X509_STORE_add_cert(SSL_CTX_get_cert_store(context), authority.get()) == 1;
            if (!count)
                throwConfigError("no certificate authority for issuer", issuer);
            // The read that ended the loop has left an error, even after success.
            ERR_clear_error();
            return;
        }
        if (isServer) // with the system's authorities, anybody with a public certificate would get in
            throwConfigError("there is no ca.crt with the authorities of the clients for issuer", issuer);
    }
    // Reached by clients whose issuer has no ca.crt, and by both sides if there is no issuer or
    // use_authority is off.
    if (SSL_CTX_set_default_verify_paths(context) != 1)
        throwConfigError("cannot read the system's certificate authorities", nullptr);
}

// OpenSSL calls this for each problem, and for each valid certificate. The peer's own certificate (depth 0) comes last.
int TlsSettings::checkPeer(int verified, X509_STORE_CTX *chain)
{
    // The callback has no argument for user data, so the way leads from the chain to the
    // connection, its context and the settings stored there.
    auto *connection = static_cast<SSL *>(X509_STORE_CTX_get_ex_data(chain, SSL_get_ex_data_X509_STORE_CTX_idx()));
    auto &settings = *static_cast<const TlsSettings *>(SSL_CTX_get_app_data(SSL_get_SSL_CTX(connection)));
    // Returning 1 lets OpenSSL go on despite the problem. That is done for this one error; others,
    // such as expiry, arrive with their own code and are refused.
    if (!verified)
        return settings.acceptSelfSigned && X509_STORE_CTX_get_error(chain) == X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT;
    // Names are compared for the peer itself, not for the authorities above it.
    if (X509_STORE_CTX_get_error_depth(chain) == 0 && !settings.isTrusted(X509_STORE_CTX_get_current_cert(chain))) {
        // Without this, the recorded result would not say why the peer was refused.
        X509_STORE_CTX_set_error(chain, X509_V_ERR_APPLICATION_VERIFICATION);
        return 0;
    }
    return 1;
}

// Compares the names with the common name of the subject, and with its alternative host names.
bool TlsSettings::isTrusted(X509 *certificate) const
{
    if (trustedPeers.empty())
        return true;
    // These pointers belong to the certificate and to `others`, which therefore has to stay until
    // the comparison is done.
    std::vector<const ASN1_STRING *> names;
    const X509_NAME *subject = X509_get_subject_name(certificate);
    // Each search starts after the previous hit, so a subject with several common names
    // contributes all of them.
    for (int at = -1; (at = X509_NAME_get_index_by_NID(subject, NID_commonName, at)) >= 0;)
        names.push_back(X509_NAME_ENTRY_get_data(X509_NAME_get_entry(subject, at)));
    OwnedNames others(
        static_cast<GENERAL_NAMES *>(X509_get_ext_d2i(certificate, NID_subject_alt_name, nullptr, nullptr)));
    // Without the extension, `others` is null, the count is -1 and the loop does not run.
    for (int i = 0; i < sk_GENERAL_NAME_num(others.get()); i++) {
        const GENERAL_NAME *other = sk_GENERAL_NAME_value(others.get(), i);
        // Other kinds, such as IP addresses, are not compared with trusted_peers.
        if (other->type == GEN_DNS)
            names.push_back(other->d.dNSName);
    }
    for (const ASN1_STRING *name : names)
        for (const std::string &trusted : trustedPeers)
            if (hasName(name, trusted))
                return true;
    return false;
}
