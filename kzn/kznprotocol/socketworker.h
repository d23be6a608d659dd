#pragma once

#include "kzn/kznprotocol/queryworker.h"
#include "kzn/kznprotocol/requestrun.h"
#include "platform/threads/lock.h"

class ProtocolSocketListener;

/// Serves one connection after another, each until it closes.
class QuirnSocketWorker final : public ProtocolQueryWorker
{
public:
    explicit QuirnSocketWorker(ProtocolSocketListener &listener) : listener(listener) {}

    void init(void *acceptedSocket) override; // taken over
    void threadmain() override;
    bool stop() override;
    void runOnce(const char *text) { doMain(nullptr, text); } // answers on standard output

private:
    void doMain(SafeSocket *client, const char *runQuery);
    bool readRequest(SafeSocket &client, StringBuffer &text, RequestRun::Source &source, unsigned readWait,
                     bool isFirst);
    bool beginWait(ISocket *socket);
    void endWait();

    ProtocolSocketListener &listener; // outlives its workers
    Owned<ISocket> rawClient;         // until threadmain takes it

    CriticalSection waitCrit;
    ISocket *waitingOn = nullptr; // while a request is read from it: may be shut down
};
