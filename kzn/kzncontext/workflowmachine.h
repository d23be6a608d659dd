#pragma once

// The machine behind createQuirnWorkflowMachine. Persists are in workflowpersist.cpp, all else in workflow.cpp.

#include "kzn/kzncontext/lockwaits.h"
#include "kzn/kzncontext/workflow.h"
#include "platform/core/containers.h"
#include "platform/store/store.h"
#include "platform/workunit/workunit.h"

#include <optional>
#include <vector>

class RunLock;

/// PERSIST and CRITICAL items exclude those of other runs by locks of the cluster store. All that concerns them happens
/// in their single turn, one thread at a time; so nothing here is locked against other threads of the run.
class QuirnWorkflowMachine final : public CQuirnWorkflowMachine
{
public:
    QuirnWorkflowMachine(const CWorkflowItems *items, IConstWorkUnit *wu, bool doOnce, bool parallelWorkflow,
                         unsigned numWorkflowThreads, const IQuirnContextLogger &logctx);

protected:
    void begin() override;
    void end() override;
    void schedulingStart() override;
    bool schedulingPull() override;
    bool schedulingPullStop() override;
    void reportContingencyFailure(const char *type, IException *e) override;
    void checkForAbort(unsigned wfid, IException *e) override;
    void doExecutePersistItem(CWorkflowItem &item) override;
    void doExecuteCriticalItem(CWorkflowItem &item) override;
    void noteTiming(unsigned wfid, time_t startTime, uint64_t elapsedNs) override;
    IRemoteConnection *startPersist(const char *name) override;
    void finishPersist(const char *name, IRemoteConnection *lock) override;
    void letOthersGoFirst() override;
    void deleteLRUPersists(const char *name, unsigned keep) override;
    void updatePersist(IRemoteConnection *lock, const char *name, unsigned oxtCRC, uint64_t allCRC) override;
    bool checkFreezePersists(const char *name, unsigned oxtCRC) override;
    bool isPersistUptoDate(Owned<IRemoteConnection> &lock, CWorkflowItem &item, const char *name, unsigned oxtCRC,
                           uint64_t allCRC, bool isFile) override;
    void checkPersistSupported() override;
    bool isPersistAlreadyLocked(const char *) override { return false; } // startPersist joins the lock that is there
    bool getParallelFlag() const override { return parallelWorkflow && !doOnce; }
    unsigned getThreadNumFlag() const override { return numWorkflowThreads; }

private:
    static constexpr unsigned lockSliceMs = 10000;

    IWorkflowSchedule &useSchedule();

    /// What this run waits for. `use` completes "Cannot ..." in messages.
    struct Wait
    {
        std::string path, use;
        bool forWriting;
        std::string stalePersist = {}, staleBuild = {}; // see WaitingRun
        WaitNotice notice = {};
    };
    /// Throws when this run and others wait for each other, and this one has to give way.
    void checkWaits(Wait &wait);

    /// New reference. Waits until the run is aborted; or, if it must not wait for ever, for one slice: then it is null.
    [[nodiscard]] IRemoteConnection *takeLock(const char *path, unsigned mode, unsigned wfid, const char *use,
                                              const char *waitingText, bool forEver = true);

    // Persists. `name` is as the query has it, but where it is called expanded.
    void setState(WUState state, const char *waitingFor = nullptr);
    std::optional<int64_t> readPersistValue(const char *expanded, const char *suffix) const;
    std::string readPersistText(const char *expanded, const char *suffix) const; // "" when there is none
    std::string describeBuild(const char *expanded) const;                       // another text for each build
    std::string describeInputs(const CWorkflowItem &item) const;
    bool hasOtherInputs(const CWorkflowItem &item, const char *expanded) const; // than it was built from
    void writePersistValue(const char *expanded, const char *suffix, int64_t value);
    PersistVersion *takeVersion(const CWorkflowItem &item); // as generated code reported it; new reference
    IRemoteConnection *getPersistReadLock(const char *name, bool forEver = true);
    bool tryWriteLock(IRemoteConnection &lock, const char *name);
    void returnToReadLock(IRemoteConnection &lock, const char *name);
    void retakeReadLock(IRemoteConnection &lock, const char *name, Wait &wait);
    void pauseForOthers();
    bool checkPersistUptoDate(CWorkflowItem &item, const char *name, unsigned oxtCRC, uint64_t allCRC, bool isFile,
                              StringBuffer &text);
    void checkPersistMatches(const char *name, unsigned oxtCRC);
    std::vector<Linked<IPropertyTree>> findOtherCopies(const char *expanded) const;
    IRemoteConnection *lockUnusedCopy(const char *copy);
    bool deleteCopies(const char *expanded, unsigned keep);

    IConstWorkUnit *const workunit;    // borrowed; null for a predeployed query
    const CWorkflowItems *const items; // borrowed, too; not used with a workunit
    const bool doOnce;
    const bool parallelWorkflow;
    const unsigned numWorkflowThreads;

    friend class RunLock;
    CopyMapStringToMyClass<RunLock> runLocks; // all that the run holds, by path
    std::string gaveWayFor;                   // the path of a lock
    unsigned gaveWayMode = 0;
    Owned<IWorkflowSchedule> wfconn;              // made on first use
    IArrayOf<IRemoteConnection> persistReadLocks; // what the run has read stays as it is until the run ends
};
