// Files by their logical names, and the cluster store.

#include "kzn/kzn/errors.h"
#include "kzn/kzncontext/filecallback.h"
#include "kzn/kzncontext/serverrun.h"
#include "kzn/kznfile/createresolvedfile.h"
#include "kzn/kznfile/writehandler.h"
#include "kzn/kznpilk/pilklink.h"
#include "kzn/kznstate/package.h"
#include "platform/fileservice/fileservice.h"
#include "platform/io/socket.h"
#include "platform/runtime/basics.h"
#include "platform/scheduler/eventscheduler.h"
#include "platform/workunit/workunit.h"

/// Throws 1417 with the place of the call.
[[noreturn]] static void refuseUnbuilt(const char *file = __builtin_FILE(), unsigned line = __builtin_LINE())
{
    // Both defaults are evaluated where the function is called, so the message names the caller's
    // file and line without the caller passing them.
    throwErrorf(errorUnimplemented, "UNIMPLEMENTED at %s:%u", sanitizeSourceFile(file), line);
}

// ---- Files ---------------------------------------------------------------------------------------------------------

static StringBuffer &expandName(StringBuffer &out, const char *name, const IConstWorkUnit *wu)
{
    expandLogicalFilename(out, name, wu, false, false);
    return out;
}

/// The query's package says which files the name stands for. Their versions are those that the run has read already, or
/// that its version of the query reads by fixed names. So a run never has rows of two versions of a file.
const IResolvedFile *CQuirnServerContext::resolveLFN(const char *filename, bool isOpt, bool isPrivilegedUser)
{
    StringBuffer expanded;
    if (expandName(expanded, filename, workUnit.get()).isEmpty())
        expanded.append(filename); // a path
    // A run without a protocol has no client that waits. `brief` stays in scope until the return,
    // so it covers all the lookups below.
    const bool isClientWaiting = protocol;
    const BriefStoreReads brief(isClientWaiting);
    // The lock is held through the whole lookup, so of two threads that ask for the same name, the
    // second finds the result of the first in the cache. `findNewFile` takes `resolveCrit` again
    // inside it, so the lock has to be one that its holder can enter twice.
    LockScope block(resolveCrit);
    // The caller gets a reference of its own, here as well as from the `detach` at the end, while
    // the cache keeps another.
    if (const IResolvedFile *known = fileCache.getValue(expanded.text()))
        return linked(known);
    Owned<const IResolvedFile> found;
    // What this run has written itself comes before anything the package knows under that name.
    if (Owned<IDistributedFile> file{findNewFile(expanded.text())}) {
        found.take(createResolvedFile(expanded.text(), file.get(), Owned<IQuirnPilkHelper>(connectToPilk(0)).get(),
                                      true, false));
    } else {
        // The package calls this back during the lookup, while `resolveCrit` is still held.
        // `findKnownVersion` relies on that when it walks the cache.
        const KnownVersions known = [this](const char *name) NEEDS_LOCK(resolveCrit) { return findKnownVersion(name); };
        found.take(factory->queryPackage().lookupFileName(filename, isOpt, false, false, workUnit.get(), false,
                                                          isPrivilegedUser, &known));
    }
    // A name that was not found is not cached, so the next call looks for it again.
    if (found) {
        fileCache.setValue(expanded.text(), found.get());
        hasCachedFiles = true;
    }
    return found.detach();
}

// The first cached file that knows a version of the name wins, and the factory is asked if there
// is none. `forEach` goes on after a hit, so the test of `found` keeps later files from replacing
// it. The caller has to hold `resolveCrit`.
const IResolvedFile *CQuirnServerContext::findKnownVersion(const char *name) const
{
    const IResolvedFile *found = nullptr;
    fileCache.forEach([&](const char *, const IResolvedFile *file) {
        if (!found)
            found = file->findVersion(name);
    });
    return found ? found : factory->findFile(name);
}

/// The next graph may read files that this one has replaced, or that a workunit was waiting for.
void CQuirnServerContext::endGraph(const ProcessInfo &startProcessInfo, uint64_t startTimeStamp,
                                   uint64_t graphStartCycles, bool aborting)
{
    // A run with a client keeps its files from graph to graph if the query changes nothing, which
    // saves the lookups. Clearing the cache also drops the versions that `findKnownVersion` would
    // hand on, so the next graph can get newer ones, except where the factory has a file. The flag
    // spares the lock if nothing was cached.
    if (hasCachedFiles && (!protocol || factory->changesAnything())) {
        LockScope block(resolveCrit);
        fileCache.clear();
        hasCachedFiles = false;
    }
    CQuirnContextBase::endGraph(startProcessInfo, startTimeStamp, graphStartCycles, aborting);
}

IQuirnWriteHandler *CQuirnServerContext::createWriteHandler(const char *filename, bool overwrite, bool extend,
                                                            const StringArray &clusters, bool isPrivilegedUser)
{
    StringBuffer expanded;
    // This check concerns just those names that the run itself has written before. The handler for
    // any name comes from the package.
    if (Owned<IDistributedFile>(findNewFile(expandName(expanded, filename, workUnit.get()).text())))
        checkReplaces(expanded.text(), overwrite, extend);
    Owned<IQuirnWriteHandler> handler(factory->queryPackage().createWriteHandler(filename, overwrite, extend, clusters,
                                                                                 workUnit.get(), isPrivilegedUser));
    // The lock is taken after the handler has been made, so that work does not hold up threads
    // that resolve names. All handlers of the run share one `newFiles`, and that is how a later
    // graph finds the files that an earlier one has written.
    LockScope block(resolveCrit);
    if (!newFiles)
        newFiles.take(createNewFiles());
    handler->publishWith(newFiles.get());
    return handler.detach();
}

// Returns a new reference, or null if the run has not written this file. Until the first write
// handler there is no list at all.
IDistributedFile *CQuirnServerContext::findNewFile(const char *expandedName)
{
    LockScope block(resolveCrit);
    return newFiles ? newFiles->find(expandedName) : nullptr;
}

void CQuirnServerContext::onFileCallback(const QuirnPacketHeader &header, const char *lfn, bool isOpt, bool isLocal,
                                         bool isPrivilegedUser)
{
    answerFileCallback(*this, header, lfn, isOpt, isLocal, isPrivilegedUser);
}

char *CQuirnServerContext::getExpandLogicalName(const char *logicalName)
{
    StringBuffer expanded;
    // The caller gets a copy, because the buffer ends with this call.
    return rtlCopyText(expandName(expanded, logicalName, workUnit.get()).text());
}

// Mixes the time of the file into `crc`. If there is no such file, `crc` comes back unchanged: 7
// stays 7. The run's own new files are looked at first, then the published ones.
uint64_t CQuirnServerContext::getDatasetHash(const char *logicalName, uint64_t crc)
{
    StringBuffer expanded;
    expandName(expanded, logicalName, workUnit.get());
    Owned<IDistributedFile> file(findNewFile(expanded.text()));
    if (!file)
        file.take(lookupDistributedFile(expanded.text(), AccessMode::read, true));
    if (!file)
        return crc;
    // The read is noted in the workunit if the run has one to update.
    if (Owned<IWorkUnit> wu(updateWorkUnit()); wu)
        wu->noteFileRead(file.get());
    return crcLogicalFileTime(file.get(), crc, expanded.text());
}

char *CQuirnServerContext::getFilePart(const char *, bool) { refuseUnbuilt(); }
// A call of this or of `deleteFile` is an internal error, while `getFilePart` reports that it is
// not implemented.
bool CQuirnServerContext::fileExists(const char *) { throwInternalError(); }
void CQuirnServerContext::deleteFile(const char *) { throwInternalError(); }

// ---- The cluster store ---------------------------------------------------------------------------------------------

/// Connects to the store. The run keeps the first connection, so the session lasts as long as the run.
IQuirnPilkHelper &CQuirnServerContext::usePilk()
{
    // The lock guards the making of the link. The reference can be used after it is released,
    // because the link is not replaced once it is set.
    LockScope block(pilkUpdateCrit);
    if (!pilkHelperLink)
        pilkHelperLink.take(connectToPilk(0));
    return *pilkHelperLink;
}

// For operations that cannot go on without the store. `usePilk` may return a helper that is not
// connected, and this turns that into an error that names the operation, such as "doNotify: no
// pilk connection available".
IQuirnPilkHelper &CQuirnServerContext::needPilk(const char *operation)
{
    IQuirnPilkHelper &pilk = usePilk();
    if (!pilk.connected())
        throwErrorf(errorPilk, "%s: no pilk connection available", operation);
    return pilk;
}

bool CQuirnServerContext::checkPilkConnection() { return usePilk().connected(); }

char *CQuirnServerContext::getPilkServers()
{
    StringBuffer servers;
    return rtlCopyText(usePilk().getPilkIp(servers).text());
}

bool CQuirnServerContext::allowPilkAccess() const
{
    // This asks through a helper of its own and drops it on return, so the question does not make
    // the run keep a link.
    Owned<IQuirnPilkHelper> pilk(connectToPilk(0));
    return pilk->connected();
}

IUserDescriptor *CQuirnServerContext::queryUserDescriptor()
{
    // The user of the workunit goes first. The connection is only made if the run has no workunit.
    return workUnit ? workUnit->queryUserDescriptor() : usePilk().queryUserDescriptor();
}

IDistributedFileTransaction *CQuirnServerContext::querySuperFileTransaction()
{
    // The run has one transaction, made on first use. It stays with the run, so the caller only
    // borrows the pointer.
    LockScope block(resolveCrit);
    if (!superfileTransaction)
        superfileTransaction.take(createDistributedFileTransaction());
    return superfileTransaction.get();
}

void CQuirnServerContext::doNotify(const char *name, const char *text, const char *target)
{
    // The result is not needed here. The call is made so that a lost connection gives a clear
    // error before the pusher is fetched.
    needPilk("doNotify");
    Owned<IEventPusher> pusher(getScheduleEventPusher());
    pusher->push(name, text, target);
}

uint64_t CQuirnServerContext::getGlobalUniqueIds(unsigned num, SocketEndpoint *foreignNode)
{
    if (!num)
        return 0;
    // Without the `::` this would name the method itself and call it without end.
    return ::getGlobalUniqueIds(num, foreignNode);
}

unsigned CQuirnServerContext::getExternalResultHash(const char *wuid, const char *stepname, unsigned sequence)
{
    Owned<IConstWorkUnit> wu(needPilk("WorkUnit read").attachWorkunit(wuid));
    if (!wu)
        throwErrorf(0, "Missing or invalid workunit name %s in getExternalResult()", wuid);
    // Access is checked for this run's user before anything is read from the other workunit.
    wu->checkAccess(queryUserDescriptor(), false);
    Owned<IWorkUnitResult> result(getWorkUnitResult(wu.get(), stepname, int(sequence)));
    if (!result)
        throwErrorf(0, "Failed to retrieve hash value %s from workunit %s", stepname, wuid);
    return result->getHash();
}

void CQuirnServerContext::getExternalResultRaw(unsigned &, void *&, const char *, const char *, unsigned,
                                               IXmlToRowTransformer *, ICsvToRowTransformer *)
{
    refuseUnbuilt();
}
