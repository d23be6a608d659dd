#pragma once

#include "platform/workunit/workflow.h"

class IConstWorkUnit;
class IPropertyTree;
class IQuirnContextLogger;

/// The machine of one run, as its context sees it. What is the engine's own about it are the hooks, which the class
/// behind createQuirnWorkflowMachine implements.
class CQuirnWorkflowMachine : public WorkflowMachine
{
protected:
    using WorkflowMachine::WorkflowMachine;
};

/// What a run without a workunit starts from: the items of a query's workflow, or with `doOnce` those alone that all
/// runs share, with the others done. New reference. Made once for a query.
CWorkflowItems *selectWorkflowItems(const IPropertyTree *workflowInfo, bool doOnce);

/// Runs copies of such items, or those of the workunit if there is one. New reference. The items and the logger outlive
/// it.
CQuirnWorkflowMachine *createQuirnWorkflowMachine(const CWorkflowItems *items, IConstWorkUnit *wu, bool doOnce,
                                                  bool parallelWorkflow, unsigned numWorkflowThreads,
                                                  const IQuirnContextLogger &logctx);
