#pragma once

// Workflow: the numbered items of a query, and the machine that runs them in the right order. What differs from engine
// to engine (where items come from, locks, persists, aborts, timings) is told by the hooks of a derived machine.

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

/// One item. Ids begin at 1; 0 = none.
class CWorkflowItem : public CInterface
{
public:
    explicit CWorkflowItem(unsigned wfid = 0) : wfid(wfid) {}
    explicit CWorkflowItem(const IPropertyTree &tree);
    CWorkflowItem(const CWorkflowItem &other);
    void save(IPropertyTree &tree) const; // an "Item" element

    unsigned wfid;
    ItemMode mode = ItemMode::normal;
    std::atomic<ItemState> state{ItemState::ready};
    UnsignedArray dependencies;
    UnsignedArray children; // condition: test, true, false or 0; sequential and parallel: in order
    unsigned onSuccess = 0;
    unsigned onFailure = 0;
    unsigned recoveryItem = 0;
    unsigned maxRetries = 0;
    StringAttr persistName;
    unsigned persistWfid = 0; // the item that reports the persist's version
    int persistCopies = 0;    // up to 0: keep all
    bool persistRefresh = true;
    StringAttr criticalName;
    StringAttr eventName;
    StringAttr eventText; // a pattern; null = any
    int eventCount = -1;  // how often it still runs; -1 = for ever
    /// What the item answered as the test of conditions; they may ask for it when the item was done long ago.
    std::optional<bool> condition;
    std::atomic<bool> hasRun{false}; // its own code, since the run began
    bool mayRunAgain = false;        // when another item is retried that needs it, or this one is

    bool waitsForEvent() const { return mode == ItemMode::event || !eventName.isEmpty(); }
    bool wantsEvent(const char *name, const char *text) const;
    /// Marks the item to be run for this event. Of the machine's thread, like the two texts.
    void noteEvent(const char *name, const char *text);
    bool takeEvent() { return std::exchange(hasEvent, false); }
    StringAttr arrivedName;
    StringAttr arrivedText;

private:
    bool hasEvent = false;
};

class CWorkflowItems : public CInterface
{
public:
    explicit CWorkflowItems(unsigned size); // room for so many; empty
    explicit CWorkflowItems(const IPropertyTree *workflow);
    static unsigned count(const IPropertyTree *workflow); // null: 0

    void addClone(const CWorkflowItem &item); // an id used twice is refused
    unsigned ordinality() const { return items.ordinality(); }
    CWorkflowItem &item(unsigned wfid) const; // throws when there is none
    CWorkflowItem &at(unsigned idx) const { return *items.item(idx); }

private:
    void add(CWorkflowItem *taken);

    IArrayOf<CWorkflowItem> items;
    CopyMapToMyClass<unsigned, CWorkflowItem> byId;
};
/// New reference. The items with their state in that workunit's run; empty without a workflow.
[[nodiscard]] CWorkflowItems *getWorkflowItems(const IConstWorkUnit &wu);

/// What generated code reports of a persist that it is about to use.
class PersistVersion : public CInterface
{
public:
    PersistVersion(const char *logicalName, unsigned oxtCRC, uint64_t allCRC, bool isFile)
        : logicalName(logicalName), oxtCRC(oxtCRC), allCRC(allCRC), isFile(isFile)
    {
    }

    const StringAttr logicalName;
    const unsigned oxtCRC; // of the query text that computes it
    const uint64_t allCRC; // of all its inputs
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
        GIVE_WAY = 3 // the run lets others go first and then starts over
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

/// The events that a workunit waits for, kept in the cluster store.
class IWorkflowSchedule : public IInterface
{
public:
    virtual void lock() = 0;
    virtual void unlock() = 0;
    virtual void start() = 0;
    virtual bool pull(CWorkflowItems &items) = 0; // marks the items whose event came; false = none
    virtual void stop() = 0;
};
IWorkflowSchedule *createWorkflowSchedule(const char *wuid);
void removeWorkflowSchedule(const char *wuid);

/// The item whose code runs on this thread; 0 = none.
extern constinit thread_local unsigned runningItem;
/// What it writes may have to be taken back: see WorkflowMachine::watchRepeats.
extern constinit thread_local bool mayRunningItemRepeat;

/// Runs each item once, its dependencies before it: first the top items, which no other names and which wait for no
/// event, in the order of their ids, then those that wait for events.
///
/// The first exception of an item is the one that ends the run. What its contingency clauses raise is reported and
/// dropped.
///
/// With getParallelFlag the top items, the dependencies of an item and the children of a parallel item may run on
/// several threads. PERSIST, CRITICAL and condition items use the machine's single slots (persist, the condition): they
/// run one at a time, with all that they need on the same thread.
class WorkflowMachine : public CInterface
{
public:
    explicit WorkflowMachine(const IContextLogger &logger); // borrowed
    ~WorkflowMachine() override;

    /// Told of each item that is about to run once more: what it has written so far does not count.
    void watchRepeats(std::function<void(unsigned wfid)> watcher) { noteRepeat = std::move(watcher); }
    void perform(IGlobalCodeContext *ctx, IOxtProcess *process); // once

    // What generated code asks and tells, on any thread of the run.
    void setCondition(bool value);
    bool isWaitingForEvents() const { return waiting; }
    const char *queryEventName() const; // "" outside an event; valid until the next event
    const char *queryEventExtra() const;
    int queryLastFailCode() const;
    const char *queryLastFailMessage() const;           // valid as long as the machine
    void returnPersistVersion(PersistVersion *version); // takes it over

protected:
    virtual void begin() = 0; // sets `workflow`
    virtual void end() = 0;
    virtual void schedulingStart() = 0;
    virtual bool schedulingPull() = 0;
    virtual bool schedulingPullStop() = 0;
    virtual void reportContingencyFailure(const char *type, IException *e) = 0; // borrows e
    virtual void checkForAbort(unsigned wfid, IException *e) = 0;               // releases e when it throws
    virtual void doExecutePersistItem(CWorkflowItem &item) = 0;
    virtual void doExecuteCriticalItem(CWorkflowItem &item) = 0;
    virtual void noteTiming(unsigned wfid, time_t startTime, uint64_t elapsedNs) = 0;
    [[nodiscard]] virtual IRemoteConnection *startPersist(const char *name) = 0; // new reference
    virtual void finishPersist(const char *name, IRemoteConnection *lock) = 0;
    /// After a GIVE_WAY: gives up all locks, and returns when the run can start over.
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

    // services to the hooks
    void runDependencies(CWorkflowItem &item);
    void runDependency(CWorkflowItem &item, unsigned wfid);
    void runItem(CWorkflowItem &item); // the item's own code
    /// The persists below the item's dependencies, at any depth.
    std::vector<const CWorkflowItem *> listInputPersists(const CWorkflowItem &item) const;
    /// Whether a hook may throw GIVE_WAY: so far, the run has only built persists and checked whether they are up to
    /// date, which it can do again, and has run items that have retries.
    bool canStartOver() const;

    Owned<CWorkflowItems> workflow;
    Owned<PersistVersion> persist;
    Mutex finishPersistCritSec;
    const IContextLogger &logctx;

private:
    struct Run;
    class ItemClaim;
    class SingleTurn;

    void startOver();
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
