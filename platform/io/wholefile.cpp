// Operations on whole files: copying, replacing, running commands, and the sentinel.
#include "platform/core/clock.h"
#include "platform/core/containers.h"
#include "platform/core/descriptor.h"
#include "platform/io/localfile.h"
#include "platform/observe/hint.h"
#include "platform/threads/childprocess.h"
#include "platform/threads/parallel.h"
#include "platform/tree/tree.h"
#include "platform/tree/xml.h"
#include <algorithm>
#include <fcntl.h>
#include <limits.h>
#include <memory>
#include <sys/stat.h>
#include <sys/statvfs.h>

namespace {

// A file that is deleted at the end unless it gets its final name.
class TemporaryFile
{
public:
    explicit TemporaryFile(const char *finalName)
    {
        StringBuffer path;
        file.take(createFileObject(getTemporaryName(finalName, path).text()));
    }
    ~TemporaryFile()
    {
        if (!renamed)
            try {
                file->remove();
            } catch (IException *e) {
                logException(e, "Could not remove temporary file");
                e->Release();
            }
    }
    IFile *operator->() const { return file.get(); }
    IFile *query() const { return file.get(); }
    void moveTo(const char *finalName)
    {
        file->moveTo(finalName);
        renamed = true;
    }

private:
    Owned<IFile> file;
    bool renamed = false;
};

IFileIO *openOrThrow(IFile *file, IFOmode mode)
{
    IFileIO *opened = file->open(mode);
    if (!opened)
        throwSystemError(errno, "Could not open file", file->queryFilename());
    return opened;
}

} // namespace

void syncDirectoryOf(const char *path)
{
    const char *name = strrchr(path, '/');
    StringBuffer directory(name ? size_t(name + 1 - path) : 0, path);
    Descriptor opened(::open(name ? directory.text() : ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    // Some file systems cannot sync a directory, and report EINVAL.
    if (opened.query() < 0 || (fsync(opened.query()) != 0 && errno != EINVAL))
        throwSystemError(errno, "Could not sync the directory of", path);
}

bool copyFile(IFile *target, IFile *source, size32_t bufferSize, ICopyFileProgress *progress, unsigned flags)
{
    // Pages are dropped during the copy. Otherwise a large file would push everything else out of the cache.
    constexpr offset_t dropInterval = 0x4000000;

    Owned<IFileIO> in;
    CDateTime modified, now;
    bool timeKnown;
    do { // repeats until the time belongs to the file that was opened
        timeKnown = source->getModified(modified);
        in.take(openOrThrow(source, IFOread));
    } while (timeKnown && source->getModified(now) && !(now == modified));
    const offset_t total = in->size();

    TemporaryFile temporary(target->queryFilename());
    Owned<IFileIO> out(openOrThrow(temporary.query(), IFOcreate));
    const size32_t pieceSize = std::max<size32_t>(bufferSize, 4096);
    std::unique_ptr<byte[]> piece(new byte[pieceSize]);
    auto dropPages = [&] {
        if (flags & CFflush_read)
            dropCachedPages(in.get());
        if (flags & CFflush_write) {
            out->flush(); // only pages that are on the disk can be dropped
            dropCachedPages(out.get());
        }
    };
    offset_t copied = 0, dropped = 0;
    while (copied < total) {
        size32_t wanted = size32_t(std::min<offset_t>(pieceSize, total - copied));
        size32_t got = in->read(copied, wanted, piece.get());
        if (got < wanted)
            throwErrorf(EIO, "Could not copy file: %s (it ended after %llu of %llu bytes)", source->queryFilename(),
                        (unsigned long long)(copied + got), (unsigned long long)total);
        out->write(copied, got, piece.get());
        copied += got;
        if (progress && progress->onProgress(copied, total) == CFPcancel)
            return false;
        if (copied - dropped >= dropInterval) {
            dropPages();
            dropped = copied;
        }
    }
    out->flush();
    dropPages();
    out->close();
    if (timeKnown)
        temporary->setModified(modified);
    temporary.moveTo(target->queryFilename());
    return true;
}

void createHardLink(const char *target, const char *source)
{
    if (link(source, target) != 0)
        throwSystemError(errno, StringBuffer("Could not link file to ").append(target).text(), source);
}

uint64_t freeBytesAt(const char *directory)
{
    struct statvfs info;
    if (statvfs(directory, &info) != 0)
        throwSystemError(errno, "Could not examine the file system of", directory);
    return uint64_t(info.f_bavail) * info.f_frsize;
}

void atomicWriteFile(const char *path, const char *text) { atomicWriteFile(path, strlen(text), text); }

void atomicWriteFile(const char *path, size_t len, const void *data)
{
    if (const char *name = strrchr(path, '/'); name && name != path)
        makeDirectoryPath(StringBuffer(size_t(name - path), path).text());
    struct stat old;
    const bool isThere = stat(path, &old) == 0;
    if (!isThere && !isMissingFile(errno)) // others might be able to read the new one
        throwSystemError(errno, "Could not write file", path);
    const mode_t mode = isThere ? old.st_mode & 0777 : 0640;

    StringBuffer temporary;
    getTemporaryName(path, temporary);
    Descriptor file(::open(temporary.text(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (file.query() < 0)
        throwSystemError(errno, "Could not write file", path);
    const char *rest = static_cast<const char *>(data);
    bool good = true;
    while (good && len) {
        ssize_t put = ::write(file.query(), rest, std::min<size_t>(len, 0x40000000));
        if (put > 0) {
            rest += put;
            len -= size_t(put);
        } else {
            good = put < 0 && errno == EINTR;
        }
    }
    good = good && fchmod(file.query(), mode) == 0 && fdatasync(file.query()) == 0;
    if (good) {
        errno = file.close();
        good = errno == 0 && rename(temporary.text(), path) == 0;
    }
    if (!good) {
        int error = errno;
        unlink(temporary.text());
        throwSystemError(error, "Could not write file", path);
    }
    syncDirectoryOf(path);
}

bool readWholeFile(const char *path, StringBuffer &out, size32_t limit)
{
    Descriptor file(::open(path, O_RDONLY | O_CLOEXEC));
    struct stat info;
    if (file.query() < 0 && isMissingFile(errno))
        return false;
    if (file.query() < 0 || fstat(file.query(), &info) != 0)
        throwSystemError(errno, "Could not open file", path);
    if (S_ISDIR(info.st_mode)) {
        errno = EISDIR;
        return false;
    }
    char piece[0x4000];
    uint64_t total = 0;
    for (;;) {
        ssize_t got = ::read(file.query(), piece, sizeof(piece));
        if (got == 0)
            return true;
        if (got < 0) {
            if (errno == EINTR)
                continue;
            throwSystemError(errno, "Could not read file", path);
        }
        total += size_t(got);
        if (total > limit)
            throwSystemError(EFBIG, "Could not read file", path);
        out.append(size_t(got), piece);
    }
}

void savePTreeAsXML(const char *path, const IPropertyTree *tree, unsigned flags)
{
    StringBuffer text;
    toXML(tree, text, 0, flags);
    atomicWriteFile(path, text.length(), text.text());
}

unsigned runExternalCommand(const char *commandLine, const char *directory, const char *input, StringBuffer &output)
{
    constexpr unsigned maxKept = 0x100000;

    Owned<IPipeProcess> process(createPipeProcess(nullptr));
    if (!process->run(nullptr, commandLine, directory, input != nullptr, true, true, maxKept))
        return 127;

    // Input and output run in parallel. If a command writes output while it reads, both sides would otherwise wait for
    // each other.
    size_t room = maxKept;
    inParallel(input ? 2 : 1, 2, [&](unsigned index) {
        if (index) {
            process->write(strlen(input), input);
            process->closeInput();
            return;
        }
        Owned<ISimpleReadStream> stream(process->getOutput());
        char piece[0x4000];
        while (size_t got = stream->read(sizeof(piece), piece)) {
            const size_t kept = std::min(got, room);
            output.append(kept, piece);
            room -= kept;
        }
    });

    unsigned exitCode = process->wait();
    char piece[0x1000];
    while (room) {
        size_t got = process->readError(std::min(sizeof(piece), room), piece);
        if (got == 0 || got == ~(size_t)0)
            break;
        output.append(got, piece);
        room -= got;
    }
    return exitCode;
}

IFile *createSentinelTarget()
{
    // The path is determined by the first call, because the working directory may change later.
    static const std::string path = [] {
        if (const char *given = getenv("QUIRN_SENTINEL"); given && *given)
            return std::string(given);
        std::unique_ptr<char, void (*)(void *)> directory(get_current_dir_name(), free);
        return std::string(directory ? directory.get() : ".") + "/quirn.sentinel";
    }();
    return createFileObject(path.c_str());
}

static std::string getProgramName(int process)
{
    StringBuffer name;
    readWholeFile(("/proc/" + std::to_string(process) + "/comm").c_str(), name);
    return name.text();
}

/// Returns whether the sentinel belongs to another process that is still serving, because two nodes may share a
/// directory. That process keeps it. After a crash its process id may belong to a different program. Another user may
/// have left the sentinel, but tools need that of a node that serves.
static bool isOfAnotherNode(IFile &sentinel)
{
    return getHint(false, [&] {
        StringBuffer text;
        readWholeFile(sentinel.queryFilename(), text);
        const int process = atoi(text.text());
        return process > 0 && process != getpid() && getProgramName(process) == getProgramName(getpid());
    });
}

void removeSentinelFile(IFile *sentinel)
{
    if (sentinel && !isOfAnotherNode(*sentinel))
        sentinel->remove();
}

void writeSentinelFile(IFile *sentinel)
{
    if (sentinel && !isOfAnotherNode(*sentinel))
        atomicWriteFile(sentinel->queryFilename(), StringBuffer().append(unsigned(getpid())).append('\n').text());
}
