#pragma once

// TLS for the sockets of platform/io. Supports TLS 1.2 and later, with the default ciphers of the system.

#include "platform/io/socket.h"
#include "platform/securesocket/tlsconfig.h"

enum TlsError : int
{
    errorTlsConfig = 4182 // "TLS configuration: ..."
};

/// After the handshake, this is used like any socket. It owns the socket below it, and closes it when the last
/// reference is released.
class ITlsSocket : public ISocket
{
public:
    // Has to be called before anything else. A result below 0 means that the handshake failed. The reason is logged if
    // `verbose`, and the socket can only be closed. A result above 0 means that the client has not sent its part in
    // time. Call the function again to continue.
    virtual int handshakeAsServer(bool verbose, unsigned ms = 30000) = 0;
    /// The certificate of the server has to be for `expectedHost`, which is a name or an address. Null: any certificate
    /// that the authority has signed.
    virtual int handshakeAsClient(const char *expectedHost, bool verbose, unsigned ms = 30000) = 0;
};

/// Any thread can use it.
class ITlsContext : public IInterface
{
public:
    virtual ITlsSocket *wrap(ISocket *taken) = 0;
};

// Both throw errorTlsConfig if a certificate or key is missing, cannot be read or does not match.

/// Takes a reference to the configuration, and follows its changes: new connections get the new certificate.
ITlsContext *createTlsServerContext(const ISyncedPropertyTree *config);
ITlsContext *createTlsClientContext(const IPropertyTree *config);
