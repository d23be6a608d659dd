#pragma once

#include "kzn/kznprotocol/protocol.h"
#include "kzn/kznprotocol/queryworker.h"
#include "platform/workunit/jobqueue.h"

class ContextLogger;
class IConstWorkUnit;
class IQueryDll;
class IQueryFactory;

/// What a worker gets. Everything is borrowed.
struct WorkUnitJob
{
    const char *wuid;    // id of a workunit; or "-" and the name of a program that contains a query
    IJobQueueItem *item; // null if it does not come from a queue
};

/// Runs one workunit after another. If a run fails, its workunit has the error.
class QuirnWorkUnitWorker final : public ProtocolQueryWorker
{
public:
    explicit QuirnWorkUnitWorker(IZorvProtocolListener &listener) : listener(listener) {}

    void init(void *workUnitJob) override
    {
        noteStart();
        const auto &job = *static_cast<const WorkUnitJob *>(workUnitJob);
        wuid.set(job.wuid);
        item.link(job.item);
    }
    void threadmain() override;

private:
    void run(const IJobQueueItem *from);
    bool mayRunAgain(IConstWorkUnit *workunit, unsigned timesTaken);
    void doMain(IConstWorkUnit *workunit, const IQueryFactory &query, ContextLogger &logctx);
    void admit(const IConstWorkUnit &workunit, const ContextLogger &logctx);
    void process(IConstWorkUnit *workunit, const IQueryFactory &query, const ContextLogger &logctx,
                 QueryRunFigures &figures);
    void reportException(IConstWorkUnit *workunit, IException *e, const ContextLogger &logctx);
    void logCompletion(const IConstWorkUnit &workunit, int priority, unsigned elapsedMs, const QueryRunFigures &figures,
                       const ContextLogger &logctx) const;

    IZorvProtocolListener &listener; // outlives its workers
    StringAttr wuid;
    Linked<IJobQueueItem> item; // kept until its run begins; null if it does not come from a queue
};
