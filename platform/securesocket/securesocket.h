#pragma once

// TLS over the sockets of platform/io: 1.2 and later, with the system's default ciphers.

#include "platform/io/socket.h"
#include "platform/securesocket/tlsconfig.h"

enum TlsError : int
{
    errorTlsConfig = 4182 // "TLS configuration: ..."
};

/// After its handshake an ordinary socket. It owns the socket below it, and closes it with its last reference.
class ITlsSocket : public ISocket
{
public:
    // Before anything else. Below 0: it failed; the reason is logged when `verbose`, and only closing is left.
    // Above 0: the client has not sent its part in time, and another call goes on.
    virtual int handshakeAsServer(bool verbose, unsigned ms = 30000) = 0;
    /// `expectedHost`: name or address that the server's certificate must be for; null: any that the authority signed.
    virtual int handshakeAsClient(const char *expectedHost, bool verbose, unsigned ms = 30000) = 0;
};

/// For any thread.
class ITlsContext : public IInterface
{
public:
    virtual ITlsSocket *wrap(ISocket *taken) = 0;
};

// Both throw errorTlsConfig when a certificate or key is missing, unreadable or does not match.

/// Links the configuration and follows its renewals: new connections get the new certificate.
ITlsContext *createTlsServerContext(const ISyncedPropertyTree *config);
ITlsContext *createTlsClientContext(const IPropertyTree *config);
