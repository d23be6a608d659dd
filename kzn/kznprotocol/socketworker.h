#pragma once

#include "kzn/kznprotocol/queryworker.h"
#include "kzn/kznprotocol/requestrun.h"
#include "platform/threads/lock.h"

class ProtocolSocketListener;

/// Serves one connection after another, each until it closes.
class QuirnSocketWorker final : public ProtocolQueryWorker, public IRequestWatcher
{
public:
    explicit QuirnSocketWorker(ProtocolSocketListener &listener) : listener(listener) {}

    void init(void *acceptedSocket) override; // taken over
    void threadmain() override;
    bool stop() override;
    void noteQuery(const char *name) override;
    void runOnce(const char *text) { doMain(nullptr, text); } // answers on standard output

    // From the listener
    /// Ends a connection whose client does not read its reply.
    void endReply();
    void logQuery(); // what the listener's stop waits for
    /// Ends a connection that was kept and has had no request for that long. False: it has none.
    bool endIdle(unsigned ms);

private:
    void doMain(SafeSocket *client, const char *runQuery);
    bool readRequest(SafeSocket &client, StringBuffer &text, RequestRun::Source &source, unsigned readWait,
                     bool isFirst);
    Owned<ISocket> takeClient();
    bool beginWait(ISocket *socket, bool isKept);
    void endWait();

    ProtocolSocketListener &listener; // outlives its workers
    Owned<ISocket> rawClient;         // until threadmain takes it

    CriticalSection waitCrit;
    ISocket *waitingOn = nullptr;   // during a handshake and while a request is read: may be shut down
    uint64_t keptSince = 0;         // ns tick; 0: the client has asked nothing yet
    SafeSocket *answered = nullptr; // the connection, for endReply
    StringBuffer queryName;         // of the latest request
    uint64_t queryStart = 0;        // ns tick
};
