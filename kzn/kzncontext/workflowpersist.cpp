// PERSIST items: results that the first run builds, and that later runs use, in any process.
//
// A run that uses a persist holds its read lock until the run ends. If the persist is stale, the run turns this lock
// into the write lock, builds the persist, notes from what it was built, and goes back to reading. If other runs read
// it, too, the lock cannot be turned. This run then steps back for a moment, so that one of the runs that want to
// build the persist can do so. If runs wait for each other to end, one of them gives up all its locks and starts over:
// see lockwaits.h.

#include "kzn/kzncontext/workflowmachine.h"
#include "platform/core/clock.h"
#include "platform/core/hash.h"
#include "platform/observe/contextlogger.h"
#include "platform/runtime/codecontext.h"
#include "platform/store/catalogue.h"
#include "platform/workunit/workunit.h"

#include <algorithm>

namespace {

constexpr int errorPersist = 1413;
constexpr unsigned readMode = StoreModeRead | StoreModeCreate | StoreModeShared | StoreModeEphemeral;
constexpr const char *waitingForRead = "Waiting for persist read lock";

// The entries about a persist have its name with one of these suffixes.
constexpr const char *allCrcSuffix = "$crc";
constexpr const char *oxtCrcSuffix = "$oxtcrc";
constexpr const char *whenSuffix = "$when";
constexpr const char *inputsSuffix = "$inputs"; // the builds of the persists that it was built from
constexpr int64_t beingBuilt = -1;              // replaces the CRC of the query text, which is never negative

/// Returns false if other runs prevent the change.
bool changesLock(IRemoteConnection &lock, unsigned mode, unsigned timeoutMs)
{
    try {
        lock.changeLock(mode, timeoutMs);
        return true;
    } catch (IStoreLockTimeout *e) {
        e->Release();
        return false;
    }
}

bool isLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
bool isDigit(char c) { return c >= '0' && c <= '9'; }

/// Throws if the name is not valid.
StringBuffer &appendLockPath(StringBuffer &path, const char *name, const IConstWorkUnit *wu)
{
    StringBuffer expanded;
    expandLogicalFilename(expanded, name, wu, false, false);
    if (expanded.isEmpty())
        throwErrorf(0, "Invalid persist name used : '%s'", name);
    path.append("/PersistRunLocks/").append(isDigit(*expanded.text()) ? "_" : "");
    for (const char *c = expanded.text(); *c; ++c)
        path.append(isLetter(*c) || isDigit(*c) ? *c : '_');
    return path;
}

Owned<IDistributedFile> findFile(const char *name, AccessMode mode)
{
    CDfsLogicalFileName logical;
    logical.set(name);
    return Owned<IDistributedFile>(queryDistributedFileDirectory().lookup(logical, mode, false));
}

} // namespace

// ---- An item -----------------------------------------------------------------------------------------------------

void QuirnWorkflowMachine::checkPersistSupported()
{
    if (!workunit)
        throwError(0, "PERSIST not supported when running predeployed queries");
}

void QuirnWorkflowMachine::doExecutePersistItem(CWorkflowItem &item)
{
    checkPersistSupported();
    const bool inputsOnlyToBuild = workunit->getOptionBool("expandPersistInputDependencies", false);
    if (!inputsOnlyToBuild)
        runDependencies(item);

    const char *name = item.persistName.get();
    Owned<IRemoteConnection> lock(startPersist(name));
    runDependency(item, item.persistWfid);
    Owned<PersistVersion> version(takeVersion(item));
    const unsigned oxtCRC = version->oxtCRC;
    const uint64_t allCRC = version->allCRC;

    if (!checkFreezePersists(name, oxtCRC) && !isPersistUptoDate(lock, item, name, oxtCRC, allCRC, version->isFile)) {
        if (inputsOnlyToBuild)
            runDependencies(item);
        if (item.persistCopies > 0)
            deleteLRUPersists(name, unsigned(item.persistCopies) - 1);
        // If a run ends in the middle, perhaps because it was killed, its new rows must not be taken for the old ones.
        StringBuffer expanded;
        expandLogicalFilename(expanded, name, workunit, false, false);
        writePersistValue(expanded.text(), oxtCrcSuffix, beingBuilt);
        const std::string inputs = describeInputs(item);
        Owned<IWorkUnit>(workunit->lock())
            ->setResultString(StringBuffer(expanded.text()).append(inputsSuffix).text(), ResultSequencePersist,
                              unsigned(inputs.size()), inputs.data());
        runItem(item);
        updatePersist(lock.get(), name, oxtCRC, allCRC);
    }
    finishPersist(name, lock.detach());
}

PersistVersion *QuirnWorkflowMachine::takeVersion(const CWorkflowItem &item)
{
    Owned<PersistVersion> version;
    {
        LockScope block(finishPersistCritSec);
        version = std::move(persist);
    }
    if (!version)
        throwErrorf(0,
                    "Internal error in generated code: for wfid %u, persist CRC wfid %u did not call "
                    "returnPersistVersion",
                    item.wfid, item.persistWfid);
    const char *reported = version->logicalName.get();
    if (strcmp(reported ? reported : "", item.persistName.get()) != 0)
        throwErrorf(0,
                    "Failed workflow/persist consistency check: wfid %u, WU persist name %s, runtime persist name %s",
                    item.wfid, item.persistName.get(), reported ? reported : "");
    return version.detach();
}

void QuirnWorkflowMachine::finishPersist(const char *, IRemoteConnection *lock)
{
    logctx.CTXLOG("Finished persists - add to read lock list");
    LockScope block(finishPersistCritSec);
    persistReadLocks.append(lock);
}

// ---- What is noted of a persist ----------------------------------------------------------------------------------

void QuirnWorkflowMachine::setState(WUState state, const char *waitingFor)
{
    Owned<IWorkUnit> wu(workunit->lock());
    wu->setState(state);
    if (waitingFor) {
        StringBuffer text("Waiting for persist ");
        wu->setStateText(text.append(waitingFor).text());
    }
}

Owned<IWorkUnitResult> QuirnWorkflowMachine::findPersistEntry(const char *expanded, const char *suffix) const
{
    StringBuffer name(expanded);
    Owned<IWorkUnitResult> result(getWorkUnitResult(workunit, name.append(suffix).text(), ResultSequencePersist));
    if (result && result->getStatus() == ResultStatusUndefined)
        result.clear();
    return result;
}

std::optional<int64_t> QuirnWorkflowMachine::readPersistValue(const char *expanded, const char *suffix) const
{
    const Owned<IWorkUnitResult> result = findPersistEntry(expanded, suffix);
    return result ? std::optional(result->getInt()) : std::nullopt;
}

void QuirnWorkflowMachine::writePersistValue(const char *expanded, const char *suffix, int64_t value)
{
    StringBuffer name(expanded);
    Owned<IWorkUnit>(workunit->lock())->setResultInt(name.append(suffix).text(), ResultSequencePersist, value);
}

std::string QuirnWorkflowMachine::readPersistText(const char *expanded, const char *suffix) const
{
    const Owned<IWorkUnitResult> result = findPersistEntry(expanded, suffix);
    if (!result)
        return {};
    unsigned length;
    void *data;
    Variable2IDataVal value(&length, &data);
    result->getRaw(value, nullptr);
    const std::unique_ptr<void, void (*)(void *)> owner(data, free);
    return {static_cast<const char *>(data), length};
}

/// Returns a text that differs for each build, or "" if the persist has not been built. Two builds within one second
/// only differ in their inputs. With the same inputs, they have the same rows.
std::string QuirnWorkflowMachine::describeBuild(const char *expanded) const
{
    std::string text;
    for (const char *suffix : {whenSuffix, allCrcSuffix, oxtCrcSuffix}) {
        const std::optional<int64_t> value = readPersistValue(expanded, suffix);
        if (!value)
            return {};
        text += (text.empty() ? "" : ".") + std::to_string(*value);
    }
    return text;
}

/// Returns a line for each input, with its build, a blank and its name.
std::string QuirnWorkflowMachine::describeInputs(const CWorkflowItem &item) const
{
    std::string text;
    for (const CWorkflowItem *input : listInputPersists(item)) {
        StringBuffer expanded;
        expandLogicalFilename(expanded, input->persistName.get(), workunit, false, false);
        text += describeBuild(expanded.text()) + " " + expanded.text() + "\n";
    }
    return text;
}

/// Another query may know other inputs of the persist. Then the times decide. If both are within the same second, the
/// persist is built again, which is quick for such a persist.
bool QuirnWorkflowMachine::hasOtherInputs(const CWorkflowItem &item, const char *expanded) const
{
    const std::string noted = "\n" + readPersistText(expanded, inputsSuffix);
    const int64_t builtAt = readPersistValue(expanded, whenSuffix).value_or(0);
    for (const CWorkflowItem *input : listInputPersists(item)) {
        StringBuffer name;
        expandLogicalFilename(name, input->persistName.get(), workunit, false, false);
        const std::string build = describeBuild(name.text()), ending = std::string(" ") + name.text() + "\n";
        if (build.empty())
            continue;
        const bool isNoted = noted.find(ending) != noted.npos;
        if (isNoted ? noted.find("\n" + build + ending) == noted.npos
                    : readPersistValue(name.text(), whenSuffix).value_or(0) >= builtAt)
            return true;
    }
    return false;
}

void QuirnWorkflowMachine::updatePersist(IRemoteConnection *lock, const char *name, unsigned oxtCRC, uint64_t allCRC)
{
    StringBuffer expanded;
    expandLogicalFilename(expanded, name, workunit, false, false);
    writePersistValue(expanded.text(), allCrcSuffix, int64_t(allCRC));
    writePersistValue(expanded.text(), whenSuffix, time(nullptr));
    writePersistValue(expanded.text(), oxtCrcSuffix, oxtCRC); // has to be last, because it replaces `beingBuilt`
    logctx.CTXLOG("Convert persist write lock to read lock");
    returnToReadLock(*lock, name);
}

// ---- Locks -------------------------------------------------------------------------------------------------------

IRemoteConnection *QuirnWorkflowMachine::startPersist(const char *name)
{
    setState(WUStateBlocked, name);
    Owned<IRemoteConnection> lock(getPersistReadLock(name));
    REQUIRE(lock);
    setState(WUStateRunning);
    return lock.detach();
}

IRemoteConnection *QuirnWorkflowMachine::getPersistReadLock(const char *name, bool forEver)
{
    StringBuffer path, expanded;
    appendLockPath(path, name, workunit);
    expandLogicalFilename(expanded, name, workunit, false, false);
    logctx.CTXLOG("Waiting for persist read lock for %s", expanded.text());
    StringBuffer use;
    use.appendFormat("read PERSIST('%s')", name);
    Owned<IRemoteConnection> lock(takeLock(path.text(), readMode, 0, use.text(), waitingForRead, forEver));
    if (lock)
        logctx.CTXLOG("Obtained persist read lock");
    return lock.detach();
}

bool QuirnWorkflowMachine::tryWriteLock(IRemoteConnection &lock, const char *name)
{
    logctx.CTXLOG("Waiting to change persist lock to %s for %s", "write", name);
    bool isChanged = changesLock(lock, StoreModeWrite, 0);
    logctx.CTXLOG("%s", isChanged ? "Changed persist lock" : "Failed to convert persist lock");
    return isChanged;
}

void QuirnWorkflowMachine::returnToReadLock(IRemoteConnection &lock, const char *name)
{
    logctx.CTXLOG("Waiting to change persist lock to %s for %s", "read", name);
    while (!changesLock(lock, StoreModeRead, patienceMs)) {
        logctx.CTXLOG("Waiting to convert persist lock");
        checkForAbort(0, nullptr);
    }
    logctx.CTXLOG("Changed persist lock");
}

/// Gives up the lock itself, not this user's reference, because another persist of the run may share it.
void QuirnWorkflowMachine::retakeReadLock(IRemoteConnection &lock, const char *name, Wait &wait)
{
    constexpr unsigned longestPauseMs = 1000;
    lock.changeLock(StoreModeNone, 0);
    sleepMs(wait.pauseMs + randomBelow(wait.pauseMs));
    wait.pauseMs = std::min(2 * wait.pauseMs, longestPauseMs);
    checkForAbort(0, nullptr);
    logctx.CTXLOG("Waiting for persist read lock for %s", name);
    while (!changesLock(lock, StoreModeRead, lookEveryMs))
        lookAround(wait, waitingForRead);
    logctx.CTXLOG("Obtained persist read lock");
}

// ---- Build it or use it ------------------------------------------------------------------------------------------

bool QuirnWorkflowMachine::isPersistUptoDate(Owned<IRemoteConnection> &lock, CWorkflowItem &item, const char *name,
                                             unsigned oxtCRC, uint64_t allCRC, bool isFile)
{
    StringBuffer path, expanded;
    expandLogicalFilename(expanded, name, workunit, false, false);
    Wait wait{.run = WaitingRun{.wanted = appendLockPath(path, name, workunit).text(),
                                .wantsToWrite = true,
                                .stalePersist = expanded.text()},
              .use = std::string("build PERSIST('") + name + "')"};
    for (;;) {
        StringBuffer text;
        if (checkPersistUptoDate(item, name, oxtCRC, allCRC, isFile, text)) {
            if (text.isEmpty())
                text.appendFormat("PERSIST('%s') is up to date", name);
            logctx.CTXLOG("%s", text.text());
            return true;
        }
        setState(WUStateBlocked, name);
        if (tryWriteLock(*lock, name))
            break;
        wait.run.staleBuild = describeBuild(expanded.text());
        checkWaits(wait);
        retakeReadLock(*lock, name, wait);
        setState(WUStateRunning);
    }

    Owned<IWorkUnit> wu(workunit->lock());
    wu->setState(WUStateRunning);
    StringBuffer text;
    if (!checkPersistUptoDate(item, name, oxtCRC, allCRC, isFile, text)) {
        logctx.CTXLOG("%s", text.text());
        return false;
    }
    if (text.isEmpty())
        text.appendFormat("PERSIST('%s') is up to date", name);
    logctx.CTXLOG("%s (after being calculated by another job)", text.text());
    returnToReadLock(*lock, name);
    return true;
}

bool QuirnWorkflowMachine::checkPersistUptoDate(CWorkflowItem &item, const char *name, unsigned oxtCRC, uint64_t allCRC,
                                                bool isFile, StringBuffer &text)
{
    StringBuffer expandedName;
    expandLogicalFilename(expandedName, name, workunit, false, false);
    const char *expanded = expandedName.text();
    auto rebuild = [&](const char *why) {
        text.appendFormat("Rebuilding PERSIST('%s'): %s", name, why);
        return false;
    };

    if (!findPersistEntry(expanded)) {
        text.appendFormat("Building PERSIST('%s'): It hasn't been calculated before", name);
        return false;
    }
    std::optional<int64_t> savedOxtCRC = readPersistValue(expanded, oxtCrcSuffix);
    if (savedOxtCRC == beingBuilt)
        return rebuild("Its last build did not end");
    if (isFile && !findFile(expanded, AccessMode::read))
        return rebuild("Persistent file does not exist");
    if (!item.persistRefresh) {
        text.appendFormat("Not rebuilding PERSIST('%s'): due to REFRESH(false)", name);
        return true;
    }
    std::optional<int64_t> savedCRC = readPersistValue(expanded, allCrcSuffix);
    if (!savedCRC)
        return rebuild("Saved CRC isn't present");
    if (!savedOxtCRC)
        throwErrorf(errorPersist, "Failed to retrieve persist value %s%s from workunit", expanded, oxtCrcSuffix);
    if (*savedOxtCRC != int64_t(oxtCRC))
        return rebuild("OXT has changed");
    if (uint64_t(*savedCRC) != allCRC)
        return rebuild("Input files have changed");
    if (hasOtherInputs(item, expanded))
        return rebuild("Input persists are more recent");
    return true;
}

// ---- Frozen persists ---------------------------------------------------------------------------------------------

bool QuirnWorkflowMachine::checkFreezePersists(const char *name, unsigned oxtCRC)
{
    if (!workunit->getOptionInt("freezepersists", 0))
        return false;
    checkPersistMatches(name, oxtCRC);
    return true;
}

void QuirnWorkflowMachine::checkPersistMatches(const char *name, unsigned oxtCRC)
{
    StringBuffer expanded;
    expandLogicalFilename(expanded, name, workunit, true, false);
    if (!findPersistEntry(expanded.text()))
        throwErrorf(errorPersist, "Frozen PERSIST('%s') hasn't been calculated ", name);
    if (readPersistValue(expanded.text(), oxtCrcSuffix).value_or(oxtCRC) != int64_t(oxtCRC))
        throwErrorf(errorPersist, "Frozen PERSIST('%s') OXT has changed", name);
    logctx.CTXLOG("Frozen PERSIST('%s') is up to date", name);
}

// ---- Old copies --------------------------------------------------------------------------------------------------

// The copies of a persist are named "..._p" and a number.

static int comparePersistAccess(const IPropertyTree &left, const IPropertyTree &right)
{
    const char *leftTime = left.queryAttribute("@accessed");
    const char *rightTime = right.queryAttribute("@accessed");
    if (!leftTime || !rightTime)
        return int(leftTime != nullptr) - int(rightTime != nullptr);
    return strcmp(rightTime, leftTime);
}

/// Removes all entries about the persist from the store.
static void forgetPersist(const char *expanded)
{
    constexpr unsigned timeoutMs = 60000;
    for (const char *suffix : {"", allCrcSuffix, oxtCrcSuffix, whenSuffix, inputsSuffix}) {
        StringBuffer name(expanded), path("Persists/Persist[@name=");
        appendPathValue(path, name.append(suffix).text()).append(']');
        Owned<IRemoteConnection> entry(querySDS().connect(path.text(), 0, StoreModeWrite, timeoutMs));
        if (entry)
            entry->close(true);
    }
}

static bool isCopyName(const char *name)
{
    const char *end = strrchr(name, '_');
    return end && end[1] == 'p' && std::all_of(end + 2, end + strlen(end), isDigit);
}

void QuirnWorkflowMachine::deleteLRUPersists(const char *name, unsigned keep)
{
    StringBuffer expanded;
    expandLogicalFilename(expanded, name, workunit, false, false);
    while (!deleteCopies(expanded.text(), keep)) {
    }
}

std::vector<Linked<IPropertyTree>> QuirnWorkflowMachine::findOtherCopies(const char *expanded) const
{
    const char *tail = strrchr(expanded, '_');
    REQUIRE(tail);
    StringBuffer mask;
    mask.append(tail + 1 - expanded, expanded).append("p*");
    std::vector<Linked<IPropertyTree>> copies;
    Owned<IPTreeIterator> files(queryDistributedFileDirectory().findEntries(mask.text()));
    for (bool more = files->first(); more; more = files->next()) {
        IPropertyTree &file = files->query();
        const char *name = file.queryAttribute("@name");
        if (name && strcasecmp(name, expanded) != 0 && file.readBool("@persistent") && isCopyName(name))
            copies.emplace_back(&file);
    }
    return copies;
}

/// Returns false if a copy has been used since the copies were listed.
bool QuirnWorkflowMachine::deleteCopies(const char *expanded, unsigned keep)
{
    std::vector<Linked<IPropertyTree>> copies = findOtherCopies(expanded);
    std::stable_sort(copies.begin(), copies.end(),
                     [](const auto &left, const auto &right) { return comparePersistAccess(*left, *right) < 0; });
    for (; copies.size() > keep; copies.pop_back()) {
        StringBuffer copy("~");
        copy.append(copies.back()->queryAttribute("@name"));
        Owned<IRemoteConnection> lock(lockUnusedCopy(copy.text()));
        if (!lock)
            continue;
        const char *accessed = copies.back()->queryAttribute("@accessed");
        Owned<IDistributedFile> file = findFile(copy.text(), AccessMode::writeSequential);
        const char *accessedNow = file ? file->queryProperties().queryAttribute("@accessed") : nullptr;
        if (!file || !accessed != !accessedNow || (accessed && strcmp(accessed, accessedNow) != 0))
            return false;
        DBGLOG("Deleting LRU persist %s (last accessed at %s)", copy.text(), accessed ? accessed : "");
        file->removeFromCatalogue(0);
        forgetPersist(copies.back()->queryAttribute("@name"));
    }
    return true;
}

/// Returns a new reference to the write lock. Null: this run uses the copy, or other runs do and continue to use it.
/// Those runs may in turn wait for the persist that is about to be built here. So the wait is limited, and the copy is
/// left to the next build.
IRemoteConnection *QuirnWorkflowMachine::lockUnusedCopy(const char *copy)
{
    constexpr unsigned maxTries = 3, pauseMs = 5000;
    StringBuffer path;
    if (runLocks.getValue(appendLockPath(path, copy, workunit).text()))
        return nullptr;
    for (unsigned tries = 0; tries < maxTries; ++tries) {
        Owned<IRemoteConnection> lock(getPersistReadLock(copy, false));
        if (!lock)
            return nullptr;
        if (tryWriteLock(*lock, copy))
            return lock.detach();
        lock.clear();
        sleepMs(pauseMs + randomBelow(pauseMs));
        checkForAbort(0, nullptr);
    }
    return nullptr;
}
