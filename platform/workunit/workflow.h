#pragma once

// A workflow has the numbered items of a query, and this machine runs them in the right order. Each engine derives a
// class, whose hooks tell where items come from, and how it handles locks, persists, aborts and timings.

#include "platform/core/containers.h"
#include "platform/core/error.h"
#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/threads/lock.h"

#include <atomic>
#include <ctime>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class IConstWorkUnit;
class IContextLogger;
class IPropertyTree;
class IRemoteConnection;
struct IGlobalCodeContext;
struct IOxtProcess;

enum class ItemMode : byte
{
    normal = 0,
    sequential = 1,
    parallel = 2,
    condition = 3,
    critical = 4,
    persist = 5,
    event = 6,
    once = 7
};
enum class ItemState : byte
{
    ready = 0,
    running = 1,
    done = 2,
    failed = 3
};

/// One item of a workflow. Ids begin at 1; 0 means none.
class CWorkflowItem : public CInterface
{
public:
    explicit CWorkflowItem(unsigned wfid = 0) : wfid(wfid) {}
    explicit CWorkflowItem(const IPropertyTree &tree);
    CWorkflowItem(const CWorkflowItem &other);
    void save(IPropertyTree &tree) const; // as an "Item" element

    unsigned wfid;
    ItemMode mode = ItemMode::normal;
    std::atomic<ItemState> state{ItemState::ready};
    UnsignedArray dependencies;
    // For a condition: the test, the true branch, and the false branch or 0; for sequential and parallel items: their
    // children in order.
    UnsignedArray children;
    unsigned onSuccess = 0;
    unsigned onFailure = 0;
    unsigned recoveryItem = 0;
    unsigned maxRetries = 0;
    StringAttr persistName;
    unsigned persistWfid = 0; // the item that reports the version of the persist
    int persistCopies = 0;    // 0 or less: keep all
    bool persistRefresh = true;
    StringAttr criticalName;
    StringAttr eventName;
    StringAttr eventText; // a pattern; null: any text
    int eventCount = -1;  // how often it can still run; -1: no limit
    /// The result of the item as the test of a condition. Conditions may need it long after the item has run.
    std::optional<bool> condition;
    std::atomic<bool> hasRun{false}; // whether the item's own code has run since the run began
    bool mayRunAgain = false;        // true if a retry of this item, or of one that needs it, may repeat it

    bool waitsForEvent() const { return mode == ItemMode::event || !eventName.isEmpty(); }
    bool wantsEvent(const char *name, const char *text) const;
    /// Marks the item to be run for this event. Only the machine's thread may use this function and the members below.
    void noteEvent(const char *name, const char *text);
    bool hasEvent = false;
    StringAttr arrivedName;
    StringAttr arrivedText;
};

class CWorkflowItems : public CInterface
{
public:
    explicit CWorkflowItems(unsigned size); // has room for this many items, but is empty
    explicit CWorkflowItems(const IPropertyTree *workflow);

    void addClone(const CWorkflowItem &item); // throws if the id is in use
    unsigned ordinality() const { return items.ordinality(); }
    CWorkflowItem &item(unsigned wfid) const; // throws if there is none
    CWorkflowItem &at(unsigned idx) const { return *items.item(idx); }

private:
    void add(CWorkflowItem *taken);

    IArrayOf<CWorkflowItem> items;
    CopyMapToMyClass<unsigned, CWorkflowItem> byId;
};
/// Returns a new reference to the items, with their state in this workunit's run. There are none if the query has no
/// workflow.
[[nodiscard]] CWorkflowItems *getWorkflowItems(const IConstWorkUnit &wu);

/// Generated code reports this for a persist that it is about to use.
class PersistVersion : public CInterface
{
public:
    PersistVersion(const char *logicalName, unsigned oxtCRC, uint64_t allCRC, bool isFile)
        : logicalName(logicalName), oxtCRC(oxtCRC), allCRC(allCRC), isFile(isFile)
    {
    }

    const StringAttr logicalName;
    const unsigned oxtCRC; // for the text of the query that computes the persist
    const uint64_t allCRC; // for all its inputs
    const bool isFile;
};

class WorkflowException : public CInterfaceOf<IException>
{
public:
    enum Type
    {
        SYSTEM = 0,
        USER = 1,
        ABORT = 2,
        GIVE_WAY = 3 // the run gives up its locks so that others can continue, and then starts over
    };
    WorkflowException(int code, const char *msg, unsigned wfid, Type type, MessageAudience audience)
        : code(code), msg(msg), wfid(wfid), type(type), audience(audience)
    {
    }
    int errorCode() const override { return code; }
    StringBuffer &errorMessage(StringBuffer &out) const override { return out.append(msg.get()); }
    MessageAudience errorAudience() const override { return audience; }

    const int code;
    const StringAttr msg;
    const unsigned wfid;
    const Type type;
    const MessageAudience audience;
};

/// The events for which a workunit waits. They are kept in the cluster store.
class IWorkflowSchedule : public IInterface
{
public:
    virtual void lock() = 0;
    virtual void unlock() = 0;
    virtual void start() = 0;
    virtual bool pull(CWorkflowItems &items) = 0; // marks the items whose event has come; false: there are none
    virtual void stop() = 0;
};
IWorkflowSchedule *createWorkflowSchedule(const char *wuid);
void removeWorkflowSchedule(const char *wuid);

/// The item whose code runs on this thread, or 0.
extern constinit thread_local unsigned runningItem;
/// True if this item may run again, so that its results may have to be removed. See WorkflowMachine::watchRepeats.
extern constinit thread_local bool mayRunningItemRepeat;

/// Runs each item once, after its dependencies. The top items come first, in the order of their ids: these are not
/// named by other items and do not wait for an event. Items that wait for events come after them.
///
/// The first exception of an item ends the run. Exceptions in its contingency clauses are reported, and then ignored.
///
/// With getParallelFlag, several threads may run the top items, the dependencies of an item, and the children of a
/// parallel item. PERSIST, CRITICAL and condition items use slots of which the machine has only one (the persist, and
/// the condition). So they run one at a time, and all that they need runs on the same thread.
class WorkflowMachine : public CInterface
{
public:
    explicit WorkflowMachine(const IContextLogger &logger); // borrowed
    ~WorkflowMachine() override;

    /// The watcher is called for each item that is about to run again. What the item has written so far must then be
    /// ignored.
    void watchRepeats(std::function<void(unsigned wfid)> watcher) { noteRepeat = std::move(watcher); }
    void perform(IGlobalCodeContext *ctx, IOxtProcess *process); // may only be called once

    // Generated code calls these, on any thread of the run.
    void setCondition(bool value);
    bool isWaitingForEvents() const { return waiting; }
    const char *queryEventName() const; // "" if there is no event; valid until the next event
    const char *queryEventExtra() const;
    int queryLastFailCode() const;
    const char *queryLastFailMessage() const;           // valid as long as the machine
    void returnPersistVersion(PersistVersion *version); // takes ownership

protected:
    virtual void begin() = 0; // has to set `workflow`
    virtual void end() = 0;
    virtual void schedulingStart() = 0;
    virtual bool schedulingPull() = 0;
    virtual bool schedulingPullStop() = 0;
    virtual void reportContingencyFailure(const char *type, IException *e) = 0; // borrows `e`
    virtual void checkForAbort(unsigned wfid, IException *e) = 0;               // releases `e` if it throws
    virtual void doExecutePersistItem(CWorkflowItem &item) = 0;
    virtual void doExecuteCriticalItem(CWorkflowItem &item) = 0;
    virtual void noteTiming(unsigned wfid, time_t startTime, uint64_t elapsedNs) = 0;
    [[nodiscard]] virtual IRemoteConnection *startPersist(const char *name) = 0; // a new reference
    virtual void finishPersist(const char *name, IRemoteConnection *lock) = 0;
    /// Called after GIVE_WAY. Gives up all locks, and returns when the run can start over.
    virtual void letOthersGoFirst() = 0;
    virtual void deleteLRUPersists(const char *name, unsigned keep) = 0;
    virtual void updatePersist(IRemoteConnection *lock, const char *name, unsigned oxtCRC, uint64_t allCRC) = 0;
    virtual bool checkFreezePersists(const char *name, unsigned oxtCRC) = 0;
    virtual bool isPersistUptoDate(Owned<IRemoteConnection> &lock, CWorkflowItem &item, const char *name,
                                   unsigned oxtCRC, uint64_t allCRC, bool isFile) = 0;
    virtual void checkPersistSupported() = 0;
    virtual bool isPersistAlreadyLocked(const char *name) = 0;
    virtual bool getParallelFlag() const = 0;
    virtual unsigned getThreadNumFlag() const = 0;

    // The hooks can call these.
    void runDependencies(CWorkflowItem &item);
    void runDependency(CWorkflowItem &item, unsigned wfid);
    void runItem(CWorkflowItem &item); // runs the item's own code
    /// Returns the persists that the item's dependencies need, directly or indirectly.
    std::vector<const CWorkflowItem *> listInputPersists(const CWorkflowItem &item) const;
    /// Returns whether a hook may throw GIVE_WAY. This is so if the run can repeat or keep everything that it has
    /// begun. It repeats persists, the checks whether they are up to date, and failed items that have retries. It keeps
    /// complete items that need no persist.
    bool canStartOver() const;

    Owned<CWorkflowItems> workflow;
    bool mayContinue = true; // false: items that are done at the start are not those of an earlier, interrupted run
    Owned<PersistVersion> persist;
    Mutex finishPersistCritSec;
    const IContextLogger &logctx;

private:
    struct Run;
    class ItemClaim;
    class SingleTurn;

    bool isOfPersist(const CWorkflowItem &item) const;
    bool isSettled(const CWorkflowItem &item) const;
    void startOver();
    void runMissedClauses();
    void runTopItems();
    void runEventItems();
    bool runArrivedItems();
    void runEventItem(CWorkflowItem &item);
    void execute(CWorkflowItem &item);
    void executeWithRetries(CWorkflowItem &item);
    void executeBody(CWorkflowItem &item);
    void executeCondition(CWorkflowItem &item);
    void executeAll(const UnsignedArray &wfids);
    void executeInParallel(const UnsignedArray &wfids);
    void runClause(const char *type, unsigned wfid);
    void noteFailure(unsigned wfid, IException *e);
    void prepareVersions();
    void prepareAgain(CWorkflowItem &item, bool alsoOfOtherRuns = false);
    void prepareInputsAgain(CWorkflowItem &item, bool alsoOfOtherRuns = false);

    std::function<void(unsigned)> noteRepeat;
    std::unique_ptr<Run> current;
    std::atomic<bool> waiting{false};
};
