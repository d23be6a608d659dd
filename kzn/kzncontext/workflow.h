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

/// Runs the items of a query's workflow, or with `doOnce` those alone that all runs share. New reference. The tree and
/// the logger outlive it; the workunit may be null.
CQuirnWorkflowMachine *createQuirnWorkflowMachine(const IPropertyTree *workflowInfo, IConstWorkUnit *wu, bool doOnce,
                                                  bool parallelWorkflow, unsigned numWorkflowThreads,
                                                  const IQuirnContextLogger &logctx);
