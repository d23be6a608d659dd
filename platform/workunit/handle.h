#pragma once

// Only this library uses this header.

#include "platform/workunit/state.h"

constexpr unsigned lockTimeoutMs = 60000; // for entries of the store that others lock for a short time

/// Gives access to a workunit. A handle that lockForUpdate has made holds the update lock as long as it lives.
class WorkUnitHandle final : public CInterfaceOf<IWorkUnit, FindableRefCount>
{
public:
    WorkUnitHandle(WorkUnitState &state, bool isLocked) : state(&state), isLocked(isLocked) {}
    ~WorkUnitHandle() override
    {
        if (isLocked)
            state->unlock();
    }

    const char *queryId() const override { return text("@id"); }
    const char *queryUser() const override { return text("@user"); }
    const char *queryJobName() const override { return text("@job"); }
    StringBuffer &getClusterName(StringBuffer &out) const override;
    WUState getState() const override;
    bool isAborting() const override { return state->isAbortRequested() || getState() == WUStateAborting; }
    bool isScheduled() const override;
    unsigned getCodeVersion() const override;
    const char *queryBuildVersion() const override { return text("@buildVersion"); }
    const char *queryLibraryName() const override { return text("@library"); }
    IUserDescriptor *queryUserDescriptor() const override { return state->queryUserDescriptor(); }
    void checkAccess(IUserDescriptor *user, bool forUpdate) const override;

    bool hasOption(const char *name) const override;
    int getOptionInt(const char *name, int dft) const override;
    int64_t getOptionInt64(const char *name, int64_t dft) const override;
    bool getOptionBool(const char *name, bool dft) const override;
    StringBuffer &getOption(const char *name, StringBuffer &out) const override;
    void getOptions(StringArray &names, StringArray &values) const override;
    int getApplicationInt(const char *application, const char *name, int dft) const override;

    IPropertyTree *queryWorkflowTree() const override;
    unsigned numGraphs(WUGraphType type) const override;
    IWorkUnitGraph *getGraph(unsigned idx, WUGraphType type) const override;
    IWorkUnitResult *getResult(const char *name, int sequence) const override;
    IWorkUnitResult *findResult(const char *name) const override;
    StringBuffer &getParameters(StringBuffer &out) const override;
    unsigned getExceptionSeverity(unsigned code, unsigned dft) const override;
    void getLibraryNames(StringArray &out) const override;
    IPropertyTree *getTraceOptions() const override;
    void subscribe(unsigned options) override
    {
        if (options & SubscribeOptionAbort)
            state->subscribeToAbort();
    }
    IWorkUnit *lock() const override { return state->lockForUpdate(); }
    IWUGraphStats *createGraphStats(const char *graph, StatisticCreatorType creatorType, const char *creator,
                                    unsigned wfid, unsigned subgraph, bool merge) const override;
    IPropertyTree *getTree() const override;

    void commit() override { state->commit(false); }
    void setState(WUState value) override;
    void setStateText(const char *value) override { setText("@stateText", value); }
    void setJobName(const char *value) override { setText("@job", value); }
    void setClusterName(const char *value) override { setText("@cluster", value); }
    void setOption(const char *name, const char *value) override;
    void setDebugListener(unsigned port, const char *host) override;
    void setSessionId(SessionId id) override;
    void addException(unsigned severity, const char *source, unsigned code, const char *message, const char *file,
                      unsigned line, unsigned column, unsigned activity) override;
    void setStatistic(StatisticCreatorType creatorType, const char *creator, StatisticScopeType scopeType,
                      const char *scope, StatisticKind kind, const char *description, uint64_t value, uint64_t count,
                      uint64_t max, StatsMergeAction action) override;

    void setResultBool(const char *name, int seq, bool value) override;
    void setResultData(const char *name, int seq, unsigned len, const void *data) override;
    void setResultDecimal(const char *name, int seq, unsigned len, unsigned precision, bool isSigned,
                          const void *data) override;
    void setResultInt(const char *name, int seq, int64_t value) override;
    void setResultUInt(const char *name, int seq, uint64_t value) override;
    void setResultReal(const char *name, int seq, double value) override;
    void setResultString(const char *name, int seq, unsigned len, const char *str) override;
    void setResultUnicode(const char *name, int seq, unsigned len, const UChar *str) override;
    void setResultRaw(const char *name, int seq, unsigned len, const void *data) override;
    void setResultSet(const char *name, int seq, bool isAll, unsigned len, const void *data,
                      ISetToXmlTransformer *transformer) override;
    void setResultDataset(const char *name, int seq, size_t len, const void *data, uint64_t rows, bool extend) override;
    void setResultFile(int seq, uint64_t rows, const char *logicalName, bool asResultFile) override;

    void addFile(const char *name, const StringArray &clusters, unsigned usageCount, WUFileKind kind) override;
    void noteFileRead(IDistributedFile *file) override;
    void updateSuppliedXmlParams() override;
    void setWorkflow(const CWorkflowItems &items) override;
    void resetWorkflow() override;
    void deschedule() override;
    IPropertyTree *queryTree() override;

private:
    const char *text(const char *attribute) const;
    void setText(const char *attribute, const char *value);
    template <class T> T readOption(const char *name, T dft, T (IPropertyTree::*read)(const char *, T) const) const;
    template <class F> void writeResult(const char *name, int seq, F write);
    void forgetResults();

    Linked<WorkUnitState> state;
    const bool isLocked;
};
