#pragma once

#include "kzn/kznprotocol/idleclients.h"
#include "kzn/kznprotocol/queryworker.h"
#include "kzn/kznprotocol/requestrun.h"
#include "platform/threads/lock.h"

class ITlsContext;
class ProtocolSocketListener;

/// Serves one client after another, each as long as it keeps sending requests.
class QuirnSocketWorker final : public ProtocolQueryWorker
{
public:
    explicit QuirnSocketWorker(ProtocolSocketListener &listener) : listener(listener) {}

    void init(void *clientSession) override; // takes over the session
    void threadmain() override;
    bool stop() override;
    void runOnce(const char *text); // writes the answer to standard output

    // The listener calls these.
    /// If a run lasts longer than `ms`, notifies it when its client has left, and sends what there is to a client that
    /// reads slowly. If others cannot ask their clients, ends the connection of a client that was asked and is silent.
    void lookForClient(unsigned ms, bool arePlacesMissing);
    void logQuery(); // logs the query for which the listener's stop waits

private:
    enum class Arrival
    {
        request,
        later, // the request has not come yet, or not all of it
        never  // the connection has ended
    };

    void serveClient();
    Arrival openSecurely(ITlsContext &context);
    unsigned patienceMs() const;
    bool serveRequests(SafeSocket &client);
    bool hasTakenReply(SafeSocket &client);
    Arrival readOrRefuse(SafeSocket &client, StringBuffer &text, RequestRun::Source &source);
    Arrival pause();
    Arrival readRequest(SafeSocket &client, StringBuffer &text, RequestRun::Source &source);
    ClientConnection connectionOf(SafeSocket *client);
    void noteQuery(const char *name);

    ProtocolSocketListener &listener; // outlives its workers
    std::unique_ptr<ClientSession> session;

    CriticalSection clientCrit;
    SafeSocket *client GUARDED_BY(clientCrit) = nullptr;
    StringBuffer queryName GUARDED_BY(clientCrit);  // of the latest request
    uint64_t queryStart GUARDED_BY(clientCrit) = 0; // ns tick
};
