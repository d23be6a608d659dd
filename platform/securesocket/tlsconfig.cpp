#include "platform/securesocket/tlsconfig.h"
#include "platform/tree/config.h"
#include "platform/tree/tree.h"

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
    // A client always looks at the server's certificate; a server asks for one unless mutual TLS is off.
    config->writeBool("verify/@enable", isClient || !disableMtls);
    config->writeBool("verify/@accept_selfsigned", acceptSelfSigned);
    config->writeBool("verify/@use_authority", useAuthority);
    if (trustedPeers && *trustedPeers)
        config->writeText("verify/trusted_peers", trustedPeers);
    return config;
}

// The secret store's certificates are not read yet, so no issuer is known and farms take theirs from files.
ISyncedPropertyTree *getIssuerTlsSyncedConfig(const char *, const char *, bool)
{
    return createSyncedPropertyTree(nullptr);
}
