#pragma once

class IPropertyTree;
class ISyncedPropertyTree;

// Configurations of TLS contexts, as trees: "@issuer", "certificate" and "privatekey" (file names), "passphrase", and
// "verify" with "@enable" (a client: true; a server: false), "@accept_selfsigned", "ca_certificates/@path" (a file or a
// directory), "@use_authority" (the issuer's own alone signs its peers) and "trusted_peers" (a comma list of
// certificate names; "anyone" or none: all that the authority signed). All return a new reference.

/// From files; nothing is opened here.
IPropertyTree *createSecureSocketConfig(const char *certificateFile, const char *privateKeyFile, const char *passphrase,
                                        bool verifyPeer);

/// From the issuer's entry in the secret store: category "certificates", keys "tls.crt", "tls.key" and "ca.crt".
IPropertyTree *createIssuerTlsConfig(const char *issuer, const char *trustedPeers, bool isClient, bool acceptSelfSigned,
                                     bool useAuthority, bool disableMtls);

/// A server's configuration, which follows the issuer's renewals. Not valid when the secret store does not know the
/// issuer.
ISyncedPropertyTree *getIssuerTlsSyncedConfig(const char *issuer, const char *trustedPeers, bool disableMtls);
