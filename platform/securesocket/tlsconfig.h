#pragma once

class IPropertyTree;
class ISyncedPropertyTree;

// These make configurations for TLS contexts, as trees. They have "@issuer", "certificate" and "privatekey" (file
// names), "passphrase", and "verify" with:
//
// - "@enable" (default: true for a client, false for a server)
// - "@accept_selfsigned"
// - "ca_certificates/@path" (a file or a directory)
// - "@use_authority" (only the issuer itself signs the certificates of its peers)
// - "trusted_peers" (names in certificates, separated by commas; "anyone" or nothing: all that the authority has
//   signed)
//
// All functions return a new reference.

/// Uses certificate files. They are not opened yet.
IPropertyTree *createSecureSocketConfig(const char *certificateFile, const char *privateKeyFile, const char *passphrase,
                                        bool verifyPeer);

/// Uses the issuer's entry in the secret store: category "certificates", keys "tls.crt", "tls.key" and "ca.crt".
IPropertyTree *createIssuerTlsConfig(const char *issuer, const char *trustedPeers, bool isClient, bool acceptSelfSigned,
                                     bool useAuthority, bool disableMtls);

/// Returns the configuration of a server, which changes when the issuer renews its certificate. It is not valid if the
/// secret store does not know the issuer.
ISyncedPropertyTree *getIssuerTlsSyncedConfig(const char *issuer, const char *trustedPeers, bool disableMtls);
