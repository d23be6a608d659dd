#include "kzn/kznfile/filecopier.h"
#include "kzn/kzn/settings.h"
#include "platform/core/atend.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/log.h"
#include "platform/observe/timing.h"
#include "platform/store/filemark.h"
#include "platform/threads/cpu.h"

// ---- The queue ------------------------------------------------------------------------------------------------------

void FileCopier::enqueue(CQuirnLazyFileIO *file, unsigned replicationLevel)
{
    {
        LockScope block(crit);
        if (!reportedFilesToCopy)
            DBGLOG("Received files to copy");
        reportedFilesToCopy = true;
        todo.insert(file, replicationLevel ? 0 : todo.length());
    }
    wake();
}

void FileCopier::forget(const CQuirnLazyFileIO *file)
{
    LockScope block(crit);
    while (todo.removeItem(file))
        ;
}

unsigned FileCopier::length() const
{
    LockScope block(crit);
    return todo.length();
}

Owned<CQuirnLazyFileIO> FileCopier::takeNext()
{
    LockScope block(crit);
    while (todo.length()) {
        CQuirnLazyFileIO *file = todo.detachLast();
        if (file->isAliveAndLink())
            return Owned<CQuirnLazyFileIO>(file);
    }
    return {};
}

void FileCopier::noteDone()
{
    LockScope block(crit);
    if (todo.length() || !reportedFilesToCopy)
        return;
    DBGLOG("No more data files to copy");
    reportedFilesToCopy = false;
}

// ---- The thread -----------------------------------------------------------------------------------------------------

void FileCopier::run()
{
    if (backgroundCopyClass)
        setCurrentThreadIoPriority(backgroundCopyClass, backgroundCopyPrio);
    int priorityClass = 0, priority = 0;
    if (traceLevel && !readCurrentThreadIoPriority(priorityClass, priority))
        DBGLOG("Background copy thread starting, io priority class %d, priority %d", priorityClass, priority);
    while (sleep() && !isStopping()) {
        if (Owned<CQuirnLazyFileIO> file = takeNext()) // the part may have been destroyed since it was added
            copyInBackground(*file);
        noteDone();
    }
    if (traceLevel)
        DBGLOG("Background copy thread exiting");
}

void FileCopier::copyInBackground(CQuirnLazyFileIO &file)
{
    try {
        copy(file, "Background copy");
    } catch (...) {
        if (isStopping())
            dropCaught();
        else
            logCaught("Quirn background copy");
    }
}

// ---- One part -------------------------------------------------------------------------------------------------------

static bool hasRoom(const char *directory, const char *target, IFile &source)
{
    const uint64_t needed = source.size(), available = freeBytesAt(directory), reserve = minFreeDiskSpace;
    if (available >= reserve && available - reserve >= needed)
        return true;
    logOperatorError(1429,
                     "Insufficient disk space.  File %s needs %llu bytes, but only %llu remains, and %llu is needed as "
                     "a reserve",
                     target, (unsigned long long)needed, (unsigned long long)available, (unsigned long long)reserve);
    return false;
}

void FileCopier::copyData(IFile &source, CQuirnLazyFileIO &file, const char *what)
{
    IFile &target = file.queryTarget();
    DBGLOG("%sing %s to %s", what, source.queryFilename(), target.queryFilename());
    StringBuffer section("doCopyFile ");
    section.append(source.queryFilename());
    TimeSection timed(doTrace(traceQuirnFiles) ? queryActiveTimer() : nullptr, section.text());
    ElapsedTimer timer;
    if (!copyFile(&target, &source, largePageSize, this, CFflush_rdwr))
        throwErrorf(0, "%s of %s was stopped", what, source.queryFilename());
    unsigned ms = timer.elapsedMs();
    double megabytes = double(target.size()) / 0x100000;
    DBGLOG("%s to %s complete in %u ms (%.1f MB/sec)", what, target.queryFilename(), ms,
           ms ? megabytes / ms * 1000 : 0.0);
}

void FileCopier::copy(CQuirnLazyFileIO &file, const char *what)
{
    const char *target = file.queryFilename();
    StringBuffer directory;
    splitFilename(target, &directory, &directory, nullptr, nullptr);
    if (directory.isEmpty())
        directory.append('.');
    if (!makeDirectoryPath(directory.text()))
        return logOperatorError("Dest directory %s does not exist", directory.text());

    const AtEnd stop([&file] { file.stopCopying(); }); // if the copy is complete, copyComplete has done it already
    Owned<IFile> source;
    try {
        file.startCopying();
        source.take(file.getSource());
    } catch (IException *e) {
        logException(MCoperatorError, e, "While trying to start copying file");
        throw;
    }
    if (!hasRoom(directory.text(), target, *source))
        return;
    markCopyOfVersion(target);
    if (!(useHardLink && file.createHardFileLink()))
        copyData(*source, file, what);
    if (!file.copyComplete())
        logOperatorError("The copy of %s to %s is not the expected version", source->queryFilename(), target);
}
