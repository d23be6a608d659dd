#include "platform/store/filemark.h"
#include "platform/core/containers.h"
#include "platform/core/hash.h"
#include "platform/observe/log.h"
#include "platform/store/backend.h"
#include "platform/store/store.h"
#include "platform/store/storeplace.h"

#include <cstring>
#include <fcntl.h>
#include <sstream>
#include <sys/file.h>
#include <sys/stat.h>

namespace {

constexpr unsigned uniqueBytes = 8;
constexpr size_t suffixLength = 2 + 2 * uniqueBytes;
constexpr char unfinished[] = ".unfinished"; // the catalogue does not have the files yet
constexpr char offered[] = ".offered";       // only the catalogue can tell whether it has the files
constexpr char copied[] = ".copied"; // copies, which are removed when the catalogue does not have the files any more

struct Abandoned
{
    std::string path, suffix;
    bool isOffered;
    std::unique_ptr<Descriptor> lock; // held by this process
};

/// Also returns false if the writer has renamed the file in the meantime.
bool takeLock(const Descriptor &file, const char *path)
{
    struct stat locked, named;
    return file.query() >= 0 && flock(file.query(), LOCK_EX | LOCK_NB) == 0 && fstat(file.query(), &locked) == 0 &&
           lstat(path, &named) == 0 && locked.st_ino == named.st_ino;
}

/// Stores may share a folder for data, as with a link to it. Only the store of the writer knows whether it has the
/// files.
bool isOfAnotherStore(const char *mark)
{
    StringBuffer writers, own;
    readWholeFile(mark, writers);
    return strcmp(writers.text(), getStorePlace(own).text()) != 0 &&
           (access(writers.text(), F_OK) == 0 || !isMissingFile(errno));
}

std::vector<Abandoned> findAbandoned(const char *directory)
{
    StringArray names;
    Owned<IFile>(createFileObject(directory))->getEntries(names);
    std::vector<Abandoned> found;
    for (unsigned i = 0; i < names.length(); ++i) {
        const std::string_view path = names.item(i);
        const bool isOffered = path.ends_with(offered);
        if (!isOffered && !path.ends_with(unfinished))
            continue;
        const std::string marked(path.substr(0, path.rfind('.')));
        const char *suffix = findUniqueSuffix(marked.c_str());
        if (!suffix)
            continue;
        auto lock = std::make_unique<Descriptor>(::open(names.item(i), O_RDWR | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
        if (takeLock(*lock, names.item(i)) && !(isOffered && isOfAnotherStore(names.item(i))))
            found.push_back({std::string(path), suffix, isOffered, std::move(lock)});
    }
    return found;
}

/// Finds out whether the catalogue has files with a suffix, or a package map names some.
class Published
{
public:
    Published()
    {
        Owned<IStoreBackend> store = getStoreBackend();
        store->nextIds(1); // this commit comes after the last one of a killed writer
        store->readAll({"Files", "NewFiles", "PackageMaps"}, entries);
    }
    bool has(const std::string &suffix) const
    {
        return std::any_of(entries.begin(), entries.end(), [&suffix](const StoreEntry &entry) {
            const std::string_view text(reinterpret_cast<const char *>(entry.tree.toByteArray()), entry.tree.length());
            return text.find(suffix) != text.npos;
        });
    }

private:
    std::vector<StoreEntry> entries;
};

/// Removes those from the list whose files are in the catalogue.
void settlePublished(std::vector<Abandoned> &all)
{
    if (!querySessionManager().queryOwnSession()) { // a process that is connected to the catalogue will do this
        std::erase_if(all, [](const Abandoned &one) { return one.isOffered; });
        return;
    }
    const Published published;
    std::erase_if(all, [&published](const Abandoned &one) {
        const bool isPublished = one.isOffered && published.has(one.suffix);
        if (isPublished)
            unlink(one.path.c_str());
        return isPublished;
    });
}

void removeFilesOf(const std::vector<Abandoned> &all, const char *directory)
{
    StringArray names;
    // Lists the files again, as some may have been written before the lock was taken.
    Owned<IFile>(createFileObject(directory))->getEntries(names);
    for (const Abandoned &one : all) {
        for (unsigned i = 0; i < names.length(); ++i)
            if (std::string_view(names.item(i)).ends_with(one.suffix) && unlink(names.item(i)) == 0)
                DBGLOG("Removed %s, which was never completed", names.item(i));
        unlink(one.path.c_str());
    }
}

} // namespace

StringBuffer getUniqueSuffix()
{
    uint8_t unique[uniqueBytes];
    secureRandom(sizeof(unique), unique);
    return StringBuffer(".w").appendHex(sizeof(unique), unique);
}

const char *findUniqueSuffix(const char *path)
{
    const size_t length = strlen(path);
    if (length < suffixLength)
        return nullptr;
    const char *suffix = path + length - suffixLength;
    return strncmp(suffix, ".w", 2) == 0 && strspn(suffix + 2, "0123456789abcdef") == 2 * uniqueBytes ? suffix
                                                                                                      : nullptr;
}

FileMark::FileMark(const char *directory, const char *suffix, bool isOffered)
{
    path.append(directory);
    addPathSeparator(path);
    path.append(suffix).append(isOffered ? offered : unfinished);
    struct stat info;
    do { // before the mark is locked, another writer may take it for an abandoned one
        lock = std::make_unique<Descriptor>(::open(path.text(), O_CREAT | O_RDWR | O_CLOEXEC, 0640));
        // If files are offered, their writer may still have the mark, and is about to settle it.
        if (lock->query() < 0 || flock(lock->query(), isOffered ? LOCK_EX | LOCK_NB : LOCK_EX) != 0 ||
            fstat(lock->query(), &info) != 0) {
            if (lock->query() >= 0 && errno != EWOULDBLOCK)
                unlink(path.text());
            lock.reset();
            return;
        }
    } while (!info.st_nlink);
    StringBuffer store;
    getStorePlace(store);
    if (::write(lock->query(), store.text(), store.length()) != ssize_t(store.length()))
        settle(); // otherwise another store that shares the folder would take the files for its own
    else if (isOffered)
        fsync(lock->query()); // a power failure must not bring back the files without their mark
}

void FileMark::offer()
{
    if (!lock)
        return;
    StringBuffer newPath(size32_t(strrchr(path.text(), '.') - path.text()), path.text());
    newPath.append(offered);
    if (rename(path.text(), newPath.text()) == 0)
        path = newPath;
    else // otherwise it would take the files for unpublished ones
        settle();
}

void FileMark::settle()
{
    if (lock)
        unlink(path.text());
    lock.reset();
}

void clearAbandonedFiles(const char *directory)
{
    try {
        std::vector<Abandoned> all = findAbandoned(directory);
        if (std::any_of(all.begin(), all.end(), [](const Abandoned &one) { return one.isOffered; }))
            settlePublished(all);
        if (!all.empty())
            removeFilesOf(all, directory);
    } catch (IException *e) { // the directory may not be readable, or the store not available
        Owned<IException> failure(e);
        logException(e, "Could not remove incomplete files from %s", directory);
    }
}

void markCopyOfVersion(const char *path)
{
    const char *suffix = findUniqueSuffix(path);
    if (!suffix)
        return;
    StringBuffer mark, name;
    splitFilename(path, &mark, &mark, &name, nullptr);
    name.append('\n');
    const Descriptor file(
        ::open(mark.append(suffix).append(copied).text(), O_CREAT | O_WRONLY | O_APPEND | O_CLOEXEC, 0640));
    if (file.query() < 0 || ::write(file.query(), name.text(), name.length()) != ssize_t(name.length()))
        logOperatorWarning("%s cannot be written: remove the copy by hand when it is no longer needed", mark.text());
}

/// Other processes may have added parts to the directory.
static void removeCopiesOf(const std::string &mark, const char *suffix)
{
    StringBuffer names;
    readWholeFile(mark.c_str(), names);
    const std::string directory = mark.substr(0, mark.rfind('/') + 1);
    std::istringstream lines(names.text());
    for (std::string name; std::getline(lines, name);)
        if (name.ends_with(suffix) && name.find('/') == name.npos && unlink((directory + name).c_str()) == 0)
            DBGLOG("Removed %s%s, a copy of a file that is no longer in the catalogue", directory.c_str(),
                   name.c_str());
    unlink(mark.c_str());
}

void clearOldCopies(const char *directory)
{
    StringArray names;
    Owned<IFile>(createFileObject(directory))->getEntries(names);
    removeLeftTemporaries(names);
    std::vector<std::string> marks;
    for (unsigned i = 0; i < names.length(); ++i)
        if (std::string_view(names.item(i)).ends_with(copied))
            marks.emplace_back(names.item(i));
    if (marks.empty() || !querySessionManager().queryOwnSession())
        return;
    const Published published;
    for (const std::string &mark : marks) {
        const std::string marked = mark.substr(0, mark.size() - strlen(copied));
        const char *suffix = findUniqueSuffix(marked.c_str());
        if (suffix && !published.has(suffix))
            removeCopiesOf(mark, suffix);
    }
}
