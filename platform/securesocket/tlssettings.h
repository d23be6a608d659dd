#pragma once

// What all connections with the same configuration share: OpenSSL's context, and the rules for certificates.

#include "platform/core/refcount.h"
#include <openssl/ssl.h>
#include <string>
#include <vector>

class IPropertyTree;
class StringBuffer;

/// Appends the oldest error that OpenSSL has recorded for this thread, and clears all errors.
StringBuffer &takeTlsError(StringBuffer &out);

class TlsSettings : public CInterface
{
public:
    TlsSettings(const IPropertyTree *config, bool isServer); // borrowed; null: all defaults
    ~TlsSettings() override { SSL_CTX_free(context); }

    SSL *createConnection() const;

private:
    void loadIdentity(const IPropertyTree &config, bool isServer);
    void loadIssuerIdentity(const char *issuer, bool isServer);
    void useIdentity(BIO *certificates, BIO *key, const char *passphrase);
    void loadAuthorities(const IPropertyTree &config, bool isServer);
    void loadRules(const IPropertyTree &config, bool isServer);

    static int checkPeer(int verified, X509_STORE_CTX *chain);
    bool isTrusted(X509 *certificate) const;

    SSL_CTX *const context;
    bool acceptSelfSigned = false;
    std::vector<std::string> trustedPeers; // empty: all peers are trusted
};
