/*
 * Makes X.509 certificates with new P-256 keys in memory and writes them and their keys as PEM
 * files. A certificate without an issuer signs itself and is marked as an authority; one with an
 * issuer is signed with that issuer's key, so the issuer has to exist while the constructor runs.
 * ConnectedSockets joins a client and a server socket over the loopback address.
 */
#pragma once

// Certificates for tests, made on the spot, and two connected sockets to use them on.

#include "platform/core/refcount.h"
#include "platform/io/socket.h"
#include <algorithm>
#include <filesystem>
#include <memory>
#include <openssl/pem.h>
#include <openssl/x509v3.h>
#include <string>
#include <sys/stat.h>

class Certificate
{
public:
    // Signed by itself without an issuer. Valid for so many seconds from now on, or until before now.
    Certificate(const char *name, const char *alternatives, const Certificate *issuer, long validFor = 3600)
        : key(EVP_EC_gen("P-256"))
    {
        static long serial = 1;
        // The field counts from zero, so 2 means version 3, the one that allows extensions.
        X509_set_version(x509, 2);
        ASN1_INTEGER_set(X509_get_serialNumber(x509), serial++);
        // The start is a minute before now, or before the end if that has passed: for -100 the
        // certificate runs from 160 to 100 seconds ago.
        X509_gmtime_adj(X509_getm_notBefore(x509), std::min(validFor, 0l) - 60);
        X509_gmtime_adj(X509_getm_notAfter(x509), validFor);
        X509_set_pubkey(x509, key);
        X509_NAME_add_entry_by_txt(X509_get_subject_name(x509), "CN", MBSTRING_ASC,
                                   reinterpret_cast<const unsigned char *>(name), -1, -1, 0);
        X509_set_issuer_name(x509, X509_get_subject_name(issuer ? issuer->x509 : x509));
        if (!issuer)
            extend(NID_basic_constraints, "critical,CA:TRUE");
        if (alternatives)
            extend(NID_subject_alt_name, alternatives);
        // The signature covers all that was set above, so it comes last.
        X509_sign(x509, issuer ? issuer->key : key, EVP_sha256());
    }
    ~Certificate()
    {
        X509_free(x509);
        EVP_PKEY_free(key);
    }
    Certificate(const Certificate &) = delete;
    Certificate &operator=(const Certificate &) = delete;

    void write(const std::string &path) const
    {
        std::unique_ptr<FILE, int (*)(FILE *)> file(fopen(path.c_str(), "w"), fclose);
        PEM_write_X509(file.get(), x509);
    }
    void writeKey(const std::string &path, const char *passphrase = nullptr) const
    {
        std::unique_ptr<FILE, int (*)(FILE *)> file(fopen(path.c_str(), "w"), fclose);
        // The mode is narrowed before the key is written.
        fchmod(fileno(file.get()), 0600);
        PEM_write_PrivateKey(file.get(), key, passphrase ? EVP_aes_128_cbc() : nullptr, nullptr, 0, nullptr,
                             const_cast<char *>(passphrase));
    }

private:
    void extend(int kind, const char *value)
    {
        X509_EXTENSION *extension = X509V3_EXT_conf_nid(nullptr, nullptr, kind, value);
        X509_add_ext(x509, extension, -1);
        X509_EXTENSION_free(extension);
    }

    X509 *const x509 = X509_new();
    EVP_PKEY *const key;
};

struct ConnectedSockets
{
    ConnectedSockets()
    {
        // Port 0 lets the system choose a free one. The connection completes in the listen queue
        // before accept is called, so one thread can do both.
        Owned<IListenSocket> listener(createListenSocket(0, 1));
        client.take(connectSocket(SocketEndpoint(IpAddress("127.0.0.1"), listener->queryPort()), 5000));
        server.take(listener->accept(5000));
    }
    Owned<ISocket> client, server;
};
