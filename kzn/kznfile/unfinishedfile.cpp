/*
 * Tells files that are still being written from those whose writer has died. A writer holds an
 * exclusive lock on its file, which the system drops when the process ends. The cleanup tries for
 * the same lock without waiting, and deletes a file only while holding it.
 */
#include "kzn/kznfile/unfinishedfile.h"
#include "platform/io/file.h"
#include "platform/observe/log.h"

#include <fcntl.h>
#include <regex>
#include <sys/file.h>
#include <sys/stat.h>

constexpr char mark[] = ".part";

UnfinishedFile::UnfinishedFile(const char *finishedPath)
{
    path.append(finishedPath).append(mark);
    struct stat info;
    // A link count of 0 under the lock shows that the file was deleted in between, so another one
    // is made.
    do { // another writer may take it for an abandoned one before it is locked
        lock = std::make_unique<Descriptor>(::open(path.text(), O_CREAT | O_RDWR | O_CLOEXEC, 0666));
        if (lock->query() < 0 || flock(lock->query(), LOCK_EX) != 0 || fstat(lock->query(), &info) != 0) {
            if (lock->query() >= 0)
                unlink(path.text());
            lock.reset();
            path = StringBuffer(finishedPath);
            return;
        }
    } while (!info.st_nlink);
}

static void removeIfAbandoned(const char *path)
{
    // The flags keep it from following a symbolic link, or waiting at a pipe of that name.
    Descriptor file(::open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    if (file.query() >= 0 && flock(file.query(), LOCK_EX | LOCK_NB) == 0 && unlink(path) == 0)
        DBGLOG("Removed %s, which its writer had not finished", path);
}

void removeAbandonedFiles(const char *directory)
{
    // Other files that end in .part are left alone: "a.w0123456789abcdef.part" matches, "a.part"
    // does not.
    static const std::regex unfinished(R"(.*\.w[0-9a-f]{16}\.part)");
    StringArray names;
    try {
        Owned<IFile>(createFileObject(directory))->getEntries(names);
    } catch (IException *e) { // one may write where one may not read
        Owned<IException> failure(e);
        logException(e);
    }
    for (unsigned i = 0; i < names.length(); ++i)
        if (StringBuffer tail; std::string_view(names.item(i)).ends_with(mark)) {
            splitFilename(names.item(i), nullptr, nullptr, &tail, &tail);
            if (std::regex_match(tail.text(), unfinished))
                removeIfAbandoned(names.item(i));
        }
}
