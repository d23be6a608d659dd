#include "kzn/kznfile/filelookup.h"
#include "kzn/kzn/errors.h"
#include "kzn/kznfile/createresolvedfile.h"
#include "kzn/kznfile/filecache.h"
#include "kzn/kznpilk/cataloguechanges.h"
#include "kzn/kznpilk/pilkhelper.h"
#include "kzn/kznpilk/storefiles.h"
#include "kzn/kznstate/reloadqueue.h"
#include "kzn/kznstate/resolvedfilecache.h"
#include "platform/core/hash.h"
#include "platform/io/file.h"
#include "platform/io/heldfiles.h"
#include "platform/observe/log.h"
#include "platform/store/catalogue.h"
#include "platform/tree/xml.h"

#include <atomic>
#include <cstring>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>

namespace {

/// Names of files that do not exist. The result of a lookup that began before the list was cleared is not entered.
class MissingFiles
{
public:
    bool contains(const char *name, bool resolveLocal) const
    {
        ReadLockScope block(lock);
        return names[resolveLocal].getValue(name);
    }
    unsigned queryGeneration() const { return generation; }
    void add(const char *name, bool resolveLocal, unsigned startedIn)
    {
        WriteLockScope block(lock);
        if (startedIn == generation)
            names[resolveLocal].setValue(name, this);
    }
    /// Returns true if the list had any names.
    bool clear()
    {
        WriteLockScope block(lock);
        ++generation;
        bool any = false;
        for (Names &missing : names) {
            any |= missing.count() != 0;
            missing.clear();
        }
        return any;
    }

private:
    using Names = CopyMapStringToMyClass<const MissingFiles>; // the values that they map to mean nothing
    mutable ReadWriteLock lock;
    Names names[2] GUARDED_BY(lock) = {Names(true), Names(true)}; // without and with files of this machine
    std::atomic<unsigned> generation{0};
};

/// What the store has last said about names that queries choose at run time, for times when it does not answer. An
/// entry ends with the next answer, or when enough other names have been looked up since.
class LastAnswers
{
public:
    void note(const std::string &key, IDistributedFile *file) // null: there is no such file
    {
        constexpr size_t enough = 500;
        Answers dropped; // declared before the lock, so that it is released without it
        LockScope block(lock);
        if (newer.size() >= enough && !newer.count(key)) {
            dropped = std::move(older);
            older = std::exchange(newer, {});
        }
        newer[key].link(file);
    }
    /// Returns nothing if no answer is known.
    std::optional<Linked<IDistributedFile>> find(const std::string &key) const
    {
        LockScope block(lock);
        for (const Answers *answers : {&newer, &older})
            if (auto found = answers->find(key); found != answers->end())
                return found->second;
        return {};
    }

private:
    using Answers = std::unordered_map<std::string, Linked<IDistributedFile>>;
    mutable Mutex lock;
    Answers newer GUARDED_BY(lock), older GUARDED_BY(lock);
};

// These are never destroyed, because files are released until the very end of the process.
CResolvedFileCache &pilkFiles = *new CResolvedFileCache;
MissingFiles &pilkMisses = *new MissingFiles;
LastAnswers &lastAnswers = *new LastAnswers;

/// Ensures that one name is not resolved twice at the same time.
constexpr unsigned numLookupCrits = 64;
Mutex pilkLookupCrits[numLookupCrits];
Mutex &lookupCrit(const char *name)
{
    return pilkLookupCrits[hashcz(reinterpret_cast<const uint8_t *>(name), 0) % numLookupCrits];
}

std::atomic<unsigned> resolvedFileChanges{0};

class Lookup
{
public:
    Lookup(const char *name, const FileLookup &how, AccessMode accessMode, bool alwaysCreate, bool resolveLocal)
        : name(name), how(how), accessMode(accessMode), alwaysCreate(alwaysCreate), resolveLocal(resolveLocal),
          startedIn(pilkMisses.queryGeneration())
    {
    }

    const IResolvedFile *run()
    {
        if (Owned<const IResolvedFile> known{how.known ? (*how.known)(name) : nullptr};
            known && (how.isPrivilegedUser || !known->isRestrictedAccess()))
            return known.detach();
        if (trace())
            DBGLOG("resolveLFNusingPilkOrLocal %s %d %d %x %d", name, how.useCache, how.cacheResult,
                   unsigned(accessMode), alwaysCreate);
        Owned<const IResolvedFile> file;
        if (findCached(file)) // the usual case; needs no lock that others wait for
            return file.detach();
        LockScope block(lookupCrit(name));
        if (findCached(file))
            return file.detach();
        findInStore(file);
        if (!file && (alwaysCreate || resolveLocal))
            file.take(findHere());
        if (how.cacheResult)
            remember(file.get());
        return file.detach();
    }

private:
    static bool trace() { return doTrace(traceQuirnFiles, traceMax); }

    /// Returns true if the answer is known, which may be that there is no such file.
    bool findCached(Owned<const IResolvedFile> &file)
    {
        if (!how.useCache)
            return false;
        file.take(pilkFiles.lookupCache(name, how.isPrivilegedUser));
        bool missing = !file && !alwaysCreate && pilkMisses.contains(name, resolveLocal);
        if (trace())
            DBGLOG("resolveLFNusingPilkOrLocal %s - cache %s", name, file ? "hit" : missing ? "miss known" : "miss");
        return file || missing;
    }

    /// When another file takes the name of a file, the old parts are deleted. So a file that is not kept for its query
    /// is opened at once. If its parts have gone since it was looked up, it is looked up again.
    void findInStore(Owned<const IResolvedFile> &file)
    {
        const bool isKept = how.useCache || isWrite();
        Owned<IQuirnPilkHelper> pilk(connectToPilk(0));
        for (std::string before;;) {
            const Owned<IDistributedFile> found = ask(*pilk);
            if (!found)
                return file.clear();
            if (how.known && found->queryAsSuperFile() && findKnownMembers(*found->queryAsSuperFile(), *pilk, file))
                return;
            file.take(createResolvedFile(name, found.get(), pilk.get(), !how.useCache, how.cacheResult));
            if (isKept || file->keepOpen())
                return;
            std::string present = describe(*found);
            if (present == before) // the parts are lost
                return;
            before = std::move(present);
        }
    }

    /// Makes a superfile of the versions that are known. Returns false if these are the present ones, or none. If
    /// others have replaced some of them, members that are not known do not match.
    bool findKnownMembers(IDistributedSuperFile &super, IQuirnPilkHelper &pilk, Owned<const IResolvedFile> &file) const
    {
        Owned<IResolvedFileCreator> made(createResolvedFile(name, nullptr, true));
        bool isAnyReplaced = false, areAllKnown = true;
        for (unsigned i = 0; i < super.numSubFiles(true); ++i) {
            const Owned<IDistributedFile> member(super.getSubFile(i, true));
            const Owned<const IResolvedFile> present(
                createResolvedFile(member->queryName(), member.get(), &pilk, true, false)),
                known((*how.known)(member->queryName()));
            isAnyReplaced |= known && known->addHash64(0) != present->addHash64(0);
            areAllKnown &= bool(known);
            made->addSubFile(known ? known.get() : present.get());
        }
        if (isAnyReplaced && !areAllKnown)
            throwErrorf(
                MSGAUD_operator, errorPilk,
                "Files of %s were replaced just now, and the query still reads the previous ones. Send the request "
                "again",
                name);
        if (isAnyReplaced)
            file = std::move(made);
        return isAnyReplaced;
    }

    /// Versions of a file with the same description have the same parts.
    static std::string describe(IDistributedFile &file)
    {
        StringBuffer text;
        IDistributedSuperFile *super = file.queryAsSuperFile();
        if (!super)
            return toXML(&file.queryProperties(), text).text();
        std::string all;
        for (unsigned i = 0; i < super->numSubFiles(true); ++i)
            all += describe(*Owned<IDistributedFile>(super->getSubFile(i, true)));
        return all;
    }

    bool isWrite() const { return unsigned(accessMode) & unsigned(AccessMode::write); }

    /// Returns null if there is no such file. While the store does not answer, its last answer holds.
    Owned<IDistributedFile> ask(IQuirnPilkHelper &pilk) const
    {
        const std::string key = std::string(how.isPrivilegedUser ? "+" : "-") + name;
        try {
            Owned<IDistributedFile> found(pilk.resolveLFN(name, how.cacheResult, accessMode, how.isPrivilegedUser));
            if (!how.useCache && !isWrite())
                lastAnswers.note(key, found.get());
            return found;
        } catch (IException *e) {
            Owned<IException> failure(e);
            if (e->errorCode() != errorPilk || isWrite())
                throw failure.detach();
        }
        if (const auto last = lastAnswers.find(key))
            return Owned<IDistributedFile>(last->getLink());
        if (isPath()) // the catalogue has no such names
            return {};
        Owned<IDistributedFile> kept(pilk.resolveCachedLFN(name, how.isPrivilegedUser));
        if (!kept && !how.useCache) // some query lacked the file when it was loaded, perhaps long ago
            throwCannotLookUp(name);
        return kept;
    }

    bool isPath() const { return resolveLocal && !strstr(name, "::"); }

    const IResolvedFile *findHere() const
    {
        StringBuffer path;
        bool wasDFS = false;
        if (isPath())
            path.append(alwaysCreate ? name : findHeldFile(name).c_str());
        else if (!makeSinglePhysicalPartName(name, path, true, wasDFS, nullptr))
            return nullptr;
        bool exists = Owned<IFile>(createFileObject(path.text()))->exists();
        if (!exists && !alwaysCreate)
            return nullptr;
        Owned<IResolvedFileCreator> file(createResolvedFile(name, wasDFS ? nullptr : path.text(), false));
        if (exists)
            file->addSubFile(path.text());
        return file.detach();
    }

    void remember(const IResolvedFile *file) const
    {
        if (trace())
            DBGLOG("resolveLFNusingPilkOrLocal %s - cache add %d", name, file != nullptr);
        if (file)
            pilkFiles.addCache(name, how.isPrivilegedUser, file);
        else
            pilkMisses.add(name, resolveLocal, startedIn);
    }

    const char *const name;
    const FileLookup &how;
    const AccessMode accessMode;
    const bool alwaysCreate, resolveLocal;
    const unsigned startedIn;
};

} // namespace

const IResolvedFile *resolveLFNusingPilkOrLocal(const char *fileName, const FileLookup &how, AccessMode accessMode,
                                                bool alwaysCreate, bool resolveLocal)
{
    return Lookup(fileName, how, accessMode, alwaysCreate, resolveLocal).run();
}

std::vector<std::string> listResolvedFiles()
{
    std::vector<std::string> names;
    for (const IResolvedFile *file : CResolvedFileCache::getAllFiles()) {
        StringArray members;
        file->getContents(members);
        names.push_back(file->queryFileName());
        for (unsigned i = 0; i < members.length(); ++i)
            names.push_back(members.item(i));
    }
    return names;
}

void forgetResolvedFile(const char *fileName)
{
    for (bool isPrivilegedUser : {false, true})
        if (Owned<const IResolvedFile> file{pilkFiles.lookupCache(fileName, isPrivilegedUser)})
            const_cast<IResolvedFile *>(file.get())->setCache(nullptr);
}

void refreshResolvedFiles()
{
    if (queryReloadQueue().isTraced())
        DBGLOG("Clearing pilk misses cache");
    if (pilkMisses.clear()) // some of these files may exist by now
        ++resolvedFileChanges;
    dropReplacedFiles();
}

void dropReplacedFiles()
{
    static Mutex lock;
    static CatalogueChanges changes;
    LockScope block(lock);
    if (!changes.isFollowing() || CResolvedFileCache::getAllFiles().ordinality())
        changes.update();
    if (queryFileCache()->testFaultyCopies())
        queryReloadQueue().noteFailure(); // looks again after a while
    for (const IResolvedFile *file : CResolvedFileCache::getAllFiles())
        if (const_cast<IResolvedFile *>(file)->leaveIfReplaced(changes))
            ++resolvedFileChanges; // at once, because the look at the next file may fail
    changes.noteLook();
}

void noteResolvedFileChanged()
{
    ++resolvedFileChanges;
    queryReloadQueue().request(false, false, false);
}

void lookAgainLater() { queryReloadQueue().noteFailure(); }

unsigned countResolvedFileChanges() { return resolvedFileChanges; }
