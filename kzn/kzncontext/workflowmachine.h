#pragma once

// The machine behind createQuirnWorkflowMachine. The functions for persists are in workflowpersist.cpp, and all others
// in workflow.cpp.

#include "kzn/kzncontext/lockwaits.h"
#include "kzn/kzncontext/workflow.h"
#include "platform/core/containers.h"
#include "platform/store/store.h"
#include "platform/workunit/workunit.h"

#include <optional>
#include <vector>

class RunLock;

/// PERSIST and CRITICAL items use locks of the cluster store to exclude those of other runs. Everything about these
/// items happens while they run alone, on one thread at a time. So nothing here is locked against other threads of the
/// run.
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
    bool isPersistAlreadyLocked(const char *) override { return false; } // startPersist shares the existing lock
    bool getParallelFlag() const override { return parallelWorkflow && !doOnce; }
    unsigned getThreadNumFlag() const override { return numWorkflowThreads; }

private:
    static constexpr unsigned patienceMs = 10000; // for a lock without which the run can go on

    IWorkflowSchedule &useSchedule();

    /// What this run waits for. `use` completes the text "Cannot ..." in messages.
    struct Wait
    {
        WaitingRun run;
        std::string use;
        WaitNotice notice = {};
        unsigned looks = 0;
        unsigned pauseMs = 50; // before the next try, if the run has stepped back
    };
    static constexpr unsigned lookEveryMs = 200; // while the run waits
    /// Does what is necessary every `lookEveryMs` of a wait. `waitingText` may be null. Throws if the run has to end or
    /// to give way.
    void lookAround(Wait &wait, const char *waitingText, unsigned wfid = 0);
    /// Throws if this run and others wait for each other, and this one has to give way.
    void checkWaits(Wait &wait);

    /// Returns a new reference. Waits until it has the lock, or the run is aborted. If `forEver` is false, it only
    /// waits for `patienceMs`, and may return null.
    [[nodiscard]] IRemoteConnection *takeLock(const char *path, unsigned mode, unsigned wfid, const char *use,
                                              const char *waitingText, bool forEver = true);

    // Persists. `name` is the name in the query, while `expanded` is the full name.
    void setState(WUState state, const char *waitingFor = nullptr);
    Owned<IWorkUnitResult> findPersistEntry(const char *expanded, const char *suffix = "") const; // null: not there
    std::optional<int64_t> readPersistValue(const char *expanded, const char *suffix) const;
    std::string readPersistText(const char *expanded, const char *suffix) const; // "" if there is none
    std::string describeBuild(const char *expanded) const;                       // another text for each build
    std::string describeInputs(const CWorkflowItem &item) const;
    // inputs other than those from which it was built
    bool hasOtherInputs(const CWorkflowItem &item, const char *expanded) const;
    void writePersistValue(const char *expanded, const char *suffix, int64_t value);
    PersistVersion *takeVersion(const CWorkflowItem &item); // as generated code reported it; new reference
    IRemoteConnection *getPersistReadLock(const char *name, bool forEver = true);
    bool tryWriteLock(IRemoteConnection &lock, const char *name);
    void returnToReadLock(IRemoteConnection &lock, const char *name);
    void retakeReadLock(IRemoteConnection &lock, const char *name, Wait &wait);
    bool checkPersistUptoDate(CWorkflowItem &item, const char *name, unsigned oxtCRC, uint64_t allCRC, bool isFile,
                              StringBuffer &text);
    void checkPersistMatches(const char *name, unsigned oxtCRC);
    std::vector<Linked<IPropertyTree>> findOtherCopies(const char *expanded) const;
    IRemoteConnection *lockUnusedCopy(const char *copy);
    bool deleteCopies(const char *expanded, unsigned keep);

    IConstWorkUnit *const workunit;    // borrowed; null for a predeployed query
    const CWorkflowItems *const items; // also borrowed; not used with a workunit
    const bool doOnce;
    const bool parallelWorkflow;
    const unsigned numWorkflowThreads;

    friend class RunLock;
    CopyMapStringToMyClass<RunLock> runLocks; // all locks that the run holds, by path
    std::string gaveWayFor;                   // the path of a lock
    unsigned gaveWayMode = 0;
    Owned<IWorkflowSchedule> wfconn;              // made on first use
    IArrayOf<IRemoteConnection> persistReadLocks; // so that what the run has read stays unchanged until the run ends
};
