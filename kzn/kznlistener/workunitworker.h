#pragma once

#include "kzn/kznprotocol/protocol.h"
#include "kzn/kznprotocol/queryworker.h"

class ContextLogger;
class IConstWorkUnit;
class IQueryDll;
class IQueryFactory;

/// Runs one workunit after another. A failure of a run ends up in its workunit.
class QuirnWorkUnitWorker final : public ProtocolQueryWorker
{
public:
    explicit QuirnWorkUnitWorker(IZorvProtocolListener &listener) : listener(listener) {}

    /// The id of a workunit; or "-" and the name of a program that has a query inside.
    void init(void *id) override
    {
        noteStart();
        wuid.set(static_cast<const char *>(id));
    }
    void threadmain() override;

private:
    void doMain(IConstWorkUnit *workunit, const IQueryFactory &query, ContextLogger &logctx);
    void admit(const IConstWorkUnit &workunit, const ContextLogger &logctx);
    void process(IConstWorkUnit *workunit, const IQueryFactory &query, const ContextLogger &logctx,
                 QueryRunFigures &figures);
    void reportException(IConstWorkUnit *workunit, IException *e, const ContextLogger &logctx);
    void logCompletion(const IConstWorkUnit &workunit, int priority, unsigned elapsedMs, const QueryRunFigures &figures,
                       const ContextLogger &logctx) const;

    IZorvProtocolListener &listener; // outlives its workers
    StringAttr wuid;
};
