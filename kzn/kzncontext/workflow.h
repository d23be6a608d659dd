#pragma once

#include "platform/workunit/workflow.h"

class IConstWorkUnit;
class IPropertyTree;
class IQuirnContextLogger;

/// The workflow machine of one run, as its context sees it. The hooks are specific to the engine. The class behind
/// createQuirnWorkflowMachine implements them.
class CQuirnWorkflowMachine : public WorkflowMachine
{
protected:
    using WorkflowMachine::WorkflowMachine;
};

/// Returns the items with which a run without a workunit starts: those of the query's workflow. With `doOnce`, only the
/// items that all runs share are left to do, and the others are marked as done. New reference. This is done once for
/// each query.
CWorkflowItems *selectWorkflowItems(const IPropertyTree *workflowInfo, bool doOnce);

/// Runs copies of such items, or the items of the workunit if there is one. Returns a new reference. The items and the
/// logger have to outlive it.
CQuirnWorkflowMachine *createQuirnWorkflowMachine(const CWorkflowItems *items, IConstWorkUnit *wu, bool doOnce,
                                                  bool parallelWorkflow, unsigned numWorkflowThreads,
                                                  const IQuirnContextLogger &logctx);
