#pragma once

#include "platform/udp/transport.h"

/// Replaces the process's transport to agents while it exists. Nothing arrives.
class PlainTransport : public CInterfaceOf<IQuirnOutputQueueManager>
{
public:
    PlainTransport() { QOQ = this; }
    ~PlainTransport() override { QOQ = before; }

    void sendPacket(IQuirnQueryPacket *, const IQuirnContextLogger &) override {}
    void sendIbyti(const QuirnPacketHeader &, const IQuirnContextLogger &, unsigned) override {}
    void sendAbort(const QuirnPacketHeader &, const IQuirnContextLogger &) override {}
    void sendAbortCallback(const QuirnPacketHeader &, const char *, const IQuirnContextLogger &) override {}
    bool replyPending(const QuirnPacketHeader &) override { return false; }
    bool abortCompleted(const QuirnPacketHeader &) override { return true; }
    void start() override {}
    void stop() override {}
    void join() override {}
    IReceiveManager *queryReceiveManager() override { return nullptr; }
    IPendingCallback *notePendingCallback(const QuirnPacketHeader &, const char *) override { return nullptr; }
    void removePendingCallback(IPendingCallback *) override {}
    void abortPendingData(const SocketEndpoint &) override {}

protected:
    IQuirnOutputQueueManager *const before = QOQ;
};
