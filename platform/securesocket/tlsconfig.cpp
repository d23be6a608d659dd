/*
 * Builds the property trees from which TLS contexts are made, either with the names of certificate
 * files or with the name of an issuer in the secret store. Building a tree reads neither files nor
 * secrets. For servers, a synced wrapper keeps one fixed tree and asks the store for the secret's
 * version on each call, so a holder notices a renewal by comparing the numbers from getVersion.
 */
#include "platform/securesocket/tlsconfig.h"
#include "platform/core/error.h"
#include "platform/io/secret.h"
#include "platform/threads/lock.h"
#include "platform/tree/config.h"
#include "platform/tree/tree.h"
#include <cstring>

IPropertyTree *createSecureSocketConfig(const char *certificateFile, const char *privateKeyFile, const char *passphrase,
                                        bool verifyPeer)
{
    IPropertyTree *config = createPTree("tls");
    config->writeText("certificate", certificateFile);
    config->writeText("privatekey", privateKeyFile);
    if (passphrase && *passphrase)
        config->writeText("passphrase", passphrase);
    config->writeBool("verify/@enable", verifyPeer);
    return config;
}

IPropertyTree *createIssuerTlsConfig(const char *issuer, const char *trustedPeers, bool isClient, bool acceptSelfSigned,
                                     bool useAuthority, bool disableMtls)
{
    IPropertyTree *config = createPTree("tls");
    config->setAttribute("@issuer", issuer);
    // A client always checks the certificate of the server. A server asks for a certificate, unless mutual TLS is off
    // or anybody may be a client.
    config->writeBool("verify/@enable", isClient || (!disableMtls && strcmp(issuer, "public") != 0));
    config->writeBool("verify/@accept_selfsigned", acceptSelfSigned);
    config->writeBool("verify/@use_authority", useAuthority);
    if (trustedPeers && *trustedPeers)
        config->writeText("verify/trusted_peers", trustedPeers);
    return config;
}

namespace {

// The tree only has the name of the issuer, and the contexts read its secrets. So a renewal only changes the version.
class IssuerConfig final : public CInterfaceOf<ISyncedPropertyTree>
{
public:
    IssuerConfig(const char *issuer, IPropertyTree *taken) : issuer(issuer), tree(taken) {}

    // Null while the store reports version 0 for the issuer, so callers have to check the result.
    IPropertyTree *getTree() const override { return isValid() ? tree.getLink() : nullptr; }
    bool isValid() const override { return getSecretVersion("certificates", issuer.get()) != 0; }
    unsigned getVersion() const override
    {
        // Asked before the lock is taken, so the lock is not held while the store answers.
        unsigned present = getSecretVersion("certificates", issuer.get());
        LockScope block(lock);
        // With a stored version of 7, the first call returns 1, and so do later calls until the
        // store reports another version, such as 8, which gives 2.
        if (present != secretVersion) {
            secretVersion = present;
            renewals++;
        }
        return renewals;
    }

private:
    const StringAttr issuer;
    const Owned<IPropertyTree> tree;
    mutable Mutex lock;
    mutable unsigned secretVersion GUARDED_BY(lock) = 0;
    mutable unsigned renewals GUARDED_BY(lock) = 0;
};

} // namespace

ISyncedPropertyTree *getIssuerTlsSyncedConfig(const char *issuer, const char *trustedPeers, bool disableMtls)
{
    if (!issuer || !*issuer)
        return createSyncedPropertyTree(nullptr);
    // As isClient is false, client certificates are demanded unless disableMtls is set or the
    // issuer is "public".
    return new IssuerConfig(issuer, createIssuerTlsConfig(issuer, trustedPeers, false, false, true, disableMtls));
}
