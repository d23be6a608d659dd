/*
 * Deletes the files of parts whose catalogue entries are going away. A DyingParts object is built
 * from the file description, marks the versions on this machine and prepares entries for parts
 * elsewhere. The caller puts the result of addWrites into the change that drops the catalogue
 * entries. It then calls remove to delete the files, or spare to settle the marks and leave the
 * files alone. On the other machines, removeOldParts reads those entries and deletes file and
 * entry.
 */
#include "platform/store/dyingparts.h"

#include "platform/core/error.h"
#include "platform/io/file.h"
#include "platform/observe/log.h"
#include "platform/store/catalogue.h"
#include "platform/store/storepath.h"
#include "platform/store/storeplace.h"

static std::string oldPartEntry(const char *path) { return collectionEntry("OldParts/File", path); }

Paths getPaths(IFileDescriptor &file)
{
    Paths paths;
    const bool isAllHere = !getStoreBackend()->isForManyMachines();
    for (unsigned i = 0; i < file.countParts(); ++i) {
        IPartDescriptor &part = *file.queryPartAt(i);
        for (unsigned copy = 0; copy < part.countCopies(); ++copy) {
            RemoteFilename name;
            StringBuffer path, local;
            paths.insert(part.locateCopy(copy, name).getRemotePath(path).text());
            // Without its host, a path is only distinct enough to compare if its name has a
            // version suffix.
            if (isAllHere && findUniqueSuffix(name.getLocalPath(local).text()))
                paths.insert(local.text());
        }
    }
    return paths;
}

/// Returns false if the part cannot be deleted, so that the caller continues with others.
static bool removePart(const char *path)
{
    try {
        Owned<IFile>(createFileObject(path))->remove();
        return true;
    } catch (IException *e) {
        Owned<IException> failure(e);
        logException(e, "Could not delete %s", path);
        return false;
    }
}

DyingParts::DyingParts(IFileDescriptor &file, const Paths &except)
{
    std::set<std::pair<std::string, std::string>> places;
    for (const std::string &path : getPaths(file)) {
        RemoteFilename place;
        place.set(path.c_str());
        StringBuffer local, directory;
        // The comparison is by exact text, so the exceptions need the same form that getPaths
        // returns.
        if (except.count(path) || !isInOwnFolder(place.getLocalPath(local).text()))
            continue;
        paths.push_back(path);
        splitFilename(local.text(), &directory, &directory, nullptr, nullptr);
        // The set merges equal pairs: ten parts of one version in one directory need one mark.
        if (const char *suffix = findUniqueSuffix(local.text()); suffix && place.isLocal())
            places.insert({directory.text(), suffix});
        else if (suffix && getStoreBackend()->isForManyMachines())
            leftToOthers.push_back(oldPartEntry(path.c_str()));
    }
    for (const auto &[directory, suffix] : places)
        marks.push_back(std::make_unique<FileMark>(directory.c_str(), suffix.c_str(), true));
}

void DyingParts::addWrites(std::vector<StoreWrite> &out) const
{
    // The writes keep a pointer to this buffer, so it must outlive the call. Empty data creates an
    // entry; the null in removeOldParts deletes one.
    static const MemoryBuffer nothing;
    for (const std::string &entry : leftToOthers)
        out.push_back({entry.c_str(), -1, &nothing});
}

void DyingParts::remove()
{
    // A failure is logged and the loop goes on. The marks are settled last, so a process killed
    // during the loop leaves them behind.
    for (const std::string &path : paths)
        removePart(path.c_str());
    spare();
}

void DyingParts::spare()
{
    for (auto &mark : marks)
        mark->settle();
}

void removeOldParts()
{
    Owned<IStoreBackend> store = getStoreBackend();
    if (!store->isForManyMachines())
        return;
    std::vector<StoreEntry> entries;
    store->readAll({"OldParts"}, entries);
    std::vector<StoreWrite> writes;
    for (const StoreEntry &entry : entries) {
        RemoteFilename place;
        StringBuffer local;
        place.set(getEntryKey(entry.path.c_str()).c_str());
        if (!place.isLocal() || !findUniqueSuffix(place.getLocalPath(local).text()))
            continue;
        // The entry goes after its file, so an interruption between the two loses no work.
        if (removePart(local.text())) // otherwise the next call tries again
            writes.push_back({entry.path.c_str(), -1, nullptr});
    }
    if (!writes.empty())
        store->write(writes.data(), unsigned(writes.size()));
}
