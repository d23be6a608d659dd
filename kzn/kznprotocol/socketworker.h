#pragma once

#include "kzn/kznprotocol/idleclients.h"
#include "kzn/kznprotocol/queryworker.h"
#include "kzn/kznprotocol/requestrun.h"
#include "platform/threads/lock.h"

class ITlsContext;
class ProtocolSocketListener;

/// Serves one client after another, each as long as it has something to say.
class QuirnSocketWorker final : public ProtocolQueryWorker, public IRequestWatcher
{
public:
    explicit QuirnSocketWorker(ProtocolSocketListener &listener) : listener(listener) {}

    void init(void *clientSession) override; // taken over
    void threadmain() override;
    bool stop() override;
    void noteQuery(const char *name) override;
    void runOnce(const char *text); // answers on standard output

    // From the listener
    /// How long the client has let this worker wait with the rest of a request.
    uint64_t stalledNs();
    /// Ends its connection if it is that long. False: it is not.
    bool endStalled(uint64_t ns);
    /// Tells a run that lasts longer than that when its client has left, and sends what there is for one that reads
    /// slowly.
    void lookForClient(unsigned ms);
    void logQuery(); // what the listener's stop waits for

private:
    enum class Arrival
    {
        request,
        later, // not yet, or not all of it
        never  // the connection is over
    };

    void serveClient();
    Arrival openSecurely(ITlsContext &context);
    unsigned patienceMs() const;
    bool serveRequests(SafeSocket &client);
    bool hasTakenReply(SafeSocket &client);
    Arrival readOrRefuse(SafeSocket &client, StringBuffer &text, RequestRun::Source &source);
    Arrival readRequest(SafeSocket &client, StringBuffer &text, RequestRun::Source &source);
    ClientConnection connectionOf(SafeSocket *client);

    ProtocolSocketListener &listener; // outlives its workers
    std::unique_ptr<ClientSession> session;

    CriticalSection clientCrit;
    SafeSocket *client GUARDED_BY(clientCrit) = nullptr;
    StringBuffer queryName GUARDED_BY(clientCrit);  // of the latest request
    uint64_t queryStart GUARDED_BY(clientCrit) = 0; // ns tick
};
