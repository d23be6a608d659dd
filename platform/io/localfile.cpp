/*
 * Reads, writes and manages files by name, and decides whether a name means this machine or
 * another one. createFileObject parses the name with RemoteFilename and returns a LocalFile, or
 * else what the registered provider makes of it, or an UnreachableFile if there is none. A
 * LocalFile holds just a name and asks the system anew in its methods; open() turns it into a
 * LocalFileIO, which owns a descriptor. Failures take two ways: functions that open or create
 * return null or false and leave the reason in errno, while most others throw. So errno has to
 * survive until the caller has read it.
 */
#include "platform/io/localfile.h"
#include "platform/core/buffer.h"
#include "platform/core/clock.h"
#include "platform/core/containers.h"
#include "platform/core/descriptor.h"
#include "platform/core/hash.h"
#include "platform/observe/log.h"
#include "platform/observe/statistics.h"
#include <algorithm>
#include <dirent.h>
#include <fcntl.h>
#include <filesystem>
#include <memory>
#include <string>
#include <sys/stat.h>

namespace {

// This is 1 GiB, so a request of 3.5 GiB takes at least four system calls.
constexpr size_t maxPiece = 0x40000000; // the system transfers at most 2 GiB in one call
constexpr unsigned newFileMode = 0640;
constexpr unsigned newDirectoryMode = 0750;

// Counts and measures the reads or the writes of a file.
class TransferCounts
{
public:
    // Measures one transfer from construction to destruction. The destructor also runs when a
    // transfer throws, so failed calls are counted with the bytes they had moved until then.
    class Scope
    {
    public:
        explicit Scope(TransferCounts &counts) : counts(counts), start(cycleCount()) {}
        ~Scope()
        {
            counts.calls.fetch_add(1, std::memory_order_relaxed);
            counts.bytes.fetch_add(done, std::memory_order_relaxed);
            counts.cycles.fetch_add(cycleCount() - start, std::memory_order_relaxed);
        }
        size_t done = 0;

    private:
        TransferCounts &counts;
        uint64_t start;
    };
    std::atomic<uint64_t> calls{0}, bytes{0}, cycles{0};
};

// An open file. Its methods pass the descriptor through Descriptor::Use and, except for
// dropPages(), through checkOpen(), so that work on a closed file gives an error with the file's
// name.
class LocalFileIO final : public CInterfaceOf<IFileIO>
{
public:
    LocalFileIO(int fd, const char *name) : descriptor(fd), name(name) {}
    ~LocalFileIO() override
    {
        // A destructor must not throw, so the error is just logged here. Callers that need to know
        // whether closing worked call close() first.
        if (int error = descriptor.close())
            logOperatorError(error, "Could not close file: %s", name.get());
    }

    size32_t read(offset_t pos, size32_t len, void *data) override
    {
        checkRange(pos, len, "read");
        Descriptor::Use fd(descriptor);
        TransferCounts::Scope transfer(reads);
        // One pread may return less than was asked for, so the loop goes on until the request is
        // filled. A result below `len` therefore means that the end of the file was reached.
        while (transfer.done < len) {
            ssize_t got = pread(checkOpen(fd), static_cast<byte *>(data) + transfer.done,
                                std::min(len - transfer.done, maxPiece), off_t(pos + transfer.done));
            if (got == 0)
                break;
            // A negative result with EINTR falls through both branches, and the same piece is
            // requested again.
            if (got > 0)
                transfer.done += size_t(got);
            else if (errno != EINTR)
                fail("read");
        }
        return size32_t(transfer.done);
    }
    offset_t size() override
    {
        Descriptor::Use fd(descriptor);
        struct stat info;
        if (fstat(checkOpen(fd), &info) != 0)
            fail("examine");
        return offset_t(info.st_size);
    }
    size32_t write(offset_t pos, size32_t len, const void *data) override
    {
        // Without this check, a position beyond the range of off_t would become negative in the
        // cast below.
        checkRange(pos, len, "write");
        Descriptor::Use fd(descriptor);
        TransferCounts::Scope transfer(writes);
        while (transfer.done < len) {
            ssize_t put = pwrite(checkOpen(fd), static_cast<const byte *>(data) + transfer.done,
                                 std::min(len - transfer.done, maxPiece), off_t(pos + transfer.done));
            if (put > 0)
                transfer.done += size_t(put);
            else if (put == 0)
                throwSystemError(ENOSPC, "Could not write file", name.get());
            else if (errno != EINTR)
                fail("write");
        }
        return len;
    }
    offset_t appendFile(IFile *from, offset_t pos, offset_t len) override
    {
        return appendByCopy(*this, from, pos, len);
    }
    void setSize(offset_t size) override
    {
        Descriptor::Use fd(descriptor);
        // Length 0 leaves just the size itself to be checked: it may be at most INT64_MAX.
        checkRange(size, 0, "resize");
        while (ftruncate(checkOpen(fd), off_t(size)) != 0)
            if (errno != EINTR)
                fail("resize");
    }
    void flush() override
    {
        Descriptor::Use fd(descriptor);
        // This is never repeated, because after a failure the system may have dropped the pages that it could not
        // write.
        if (fdatasync(checkOpen(fd)) != 0)
            fail("sync");
    }
    void close() override
    {
        if (int error = descriptor.close())
            throwSystemError(error, "Could not close file", name.get());
    }
    uint64_t getStatistic(StatisticKind kind) override
    {
        // Counts refer to calls of read() and write(), not to system calls. Times are kept in
        // cycles and converted when somebody asks, which keeps the transfers cheap.
        switch (kind) {
        case StNumFileReads:
            return reads.calls;
        case StSizeFileRead:
            return reads.bytes;
        case StTimeFileReadIO:
            return cyclesToNs(reads.cycles);
        case StNumFileWrites:
            return writes.calls;
        case StSizeFileWrite:
            return writes.bytes;
        case StTimeFileWriteIO:
            return cyclesToNs(writes.cycles);
        default:
            return 0;
        }
    }
    void dropPages()
    {
        Descriptor::Use fd(descriptor);
        // Offset 0 with length 0 means the whole file. This is a hint for the system, so a closed
        // file and a failure are both ignored.
        if (fd >= 0)
            posix_fadvise(fd, 0, 0, POSIX_FADV_DONTNEED);
    }

private:
    [[noreturn]] void fail(const char *operation) const
    {
        // Saved first, because building the message may allocate memory and change errno.
        int error = errno;
        throwSystemError(error, StringBuffer("Could not ").append(operation).append(" file").text(), name.get());
    }
    int checkOpen(int fd) const
    {
        if (fd < 0)
            throwSystemError(EBADF, "File is closed", name.get());
        return fd;
    }
    void checkRange(offset_t pos, size32_t len, const char *operation) const
    {
        // Subtracts instead of testing pos + len, because that sum could overflow. With a `len` of
        // 10, the last position accepted is INT64_MAX - 10.
        if (pos > offset_t(INT64_MAX) - len) {
            // fail() takes its reason from errno, and no system call has set it here.
            errno = EOVERFLOW;
            fail(operation);
        }
    }

    Descriptor descriptor;
    StringAttr name;
    TransferCounts reads, writes;
};

// Opens a file and repeats the call if a signal interrupts it. O_CLOEXEC keeps the descriptor from
// programs that this process starts. Returns -1 and leaves errno set if it fails.
int openLocal(const char *name, int flags, unsigned mode)
{
    int fd;
    do
        fd = ::open(name, flags | O_CLOEXEC, mode);
    while (fd < 0 && errno == EINTR);
    return fd;
}

/// Returns false if the name leads to no file.
bool examine(const char *name, struct stat &info)
{
    // stat follows symbolic links, so a link without a target counts as a missing file. Other
    // failures, such as a missing permission, are thrown, so that callers do not mistake them for
    // absence.
    if (stat(name, &info) == 0)
        return true;
    if (!isMissingFile(errno))
        throwSystemError(errno, "Could not examine file", name);
    return false;
}

// Relies on the serialized form beginning with the microseconds as an int64_t. getModified() uses
// the same form in the other direction, so both have to change together.
int64_t microseconds(const CDateTime &time)
{
    MemoryBuffer stored;
    time.serialize(stored);
    return stored.peek<int64_t>();
}

// Nothing is cached here: two calls may give different answers if another process changes the file
// in between.
class LocalFile final : public CInterfaceOf<IFile>
{
public:
    explicit LocalFile(const char *name) : name(name) {}

    const char *queryFilename() const override { return name.get(); }
    bool exists() override
    {
        struct stat info;
        return examine(name.get(), info);
    }
    bool isDirectory() override
    {
        struct stat info;
        return examine(name.get(), info) && S_ISDIR(info.st_mode);
    }
    bool isURL() const override { return false; }
    offset_t size() override // does not open the file, because opening a pipe would wait for a writer
    {
        struct stat info;
        // A pipe and a missing file both give unknownFileSize.
        return examine(name.get(), info) && !S_ISFIFO(info.st_mode) ? offset_t(info.st_size) : unknownFileSize;
    }
    bool getModified(CDateTime &out) override
    {
        struct stat info;
        if (!examine(name.get(), info))
            return false;
        MemoryBuffer stored;
        // The nanoseconds are cut to microseconds: 5 s and 1999 ns become 5000001.
        stored.append(int64_t(info.st_mtim.tv_sec) * 1000000 + info.st_mtim.tv_nsec / 1000);
        out.deserialize(stored);
        return true;
    }
    void setModified(const CDateTime &time) override
    {
        // A null time leaves the file as it is.
        if (time.isNull())
            return;
        int64_t whole = time.seconds();
        // The first entry is the access time, which stays unchanged. For the second, 5250000
        // microseconds give 5 whole seconds and a rest of 250000, which is multiplied to 250000000
        // ns.
        timespec times[2]{{0, UTIME_OMIT}, {whole, (microseconds(time) - whole * 1000000) * 1000}};
        if (utimensat(AT_FDCWD, name.get(), times, 0) != 0)
            throwSystemError(errno, "Could not set the time of file", name.get());
    }
    IFileIO *open(IFOmode mode) override
    {
        // `mode` is the index, so the order has to follow the values of IFOmode. The first entry
        // empties an existing file, the last one keeps its content.
        static const int flags[] = {O_RDWR | O_CREAT | O_TRUNC, O_RDONLY, O_RDWR | O_CREAT};
        int fd = openLocal(name.get(), flags[mode], newFileMode);
        struct stat info;
        // The system lets a directory be opened for reading and would fail at the first read. It
        // is refused here instead, as the modes that write are refused by open itself.
        if (fd >= 0 && mode == IFOread && fstat(fd, &info) == 0 && S_ISDIR(info.st_mode)) {
            ::close(fd);
            // Set after closing, because close may change errno.
            errno = EISDIR;
            return nullptr;
        }
        return fd < 0 ? nullptr : new LocalFileIO(fd, name.get());
    }
    IMappedFile *openMapped() override { return mapLocalFile(name.get()); }
    bool remove() override
    {
        struct stat info;
        // lstat looks at a symbolic link itself, so a link to a directory is unlinked and its
        // target stays. rmdir removes a directory only if it is empty.
        if (lstat(name.get(), &info) == 0 && (S_ISDIR(info.st_mode) ? rmdir(name.get()) : unlink(name.get())) == 0)
            return true;
        int error = errno;
        // A missing file and a directory that still has entries give false. Other reasons are
        // thrown.
        if (isMissingFile(error) || error == ENOTEMPTY || error == EEXIST)
            return false;
        throwSystemError(error, "Could not remove file", name.get());
    }
    void moveTo(const char *newName) override
    {
        RemoteFilename target;
        target.set(newName);
        StringBuffer path;
        // A target such as "//host/dir/f" is reduced to its path if the host is this machine. An
        // existing file at the target is replaced. Moving to another file system fails, because
        // rename does not copy.
        if (rename(name.get(), target.isLocal() ? target.getLocalPath(path).text() : newName) != 0)
            throwSystemError(errno, StringBuffer("Could not move file to ").append(newName).text(), name.get());
    }
    bool makeDirectory() override { return makeDirectoryPath(name.get()); }
    void getEntries(StringArray &fullNames) override
    {
        std::unique_ptr<DIR, int (*)(DIR *)> directory(opendir(name.get()), closedir);
        if (!directory) {
            // A missing directory adds no names and is no error.
            if (isMissingFile(errno))
                return;
            throwSystemError(errno, "Could not read directory", name.get());
        }
        std::vector<std::string> entries;
        errno = 0; // distinguishes the end from a failure
        while (dirent *entry = readdir(directory.get()))
            if (strcmp(entry->d_name, ".") != 0 && strcmp(entry->d_name, "..") != 0)
                entries.push_back(entry->d_name);
        if (errno)
            throwSystemError(errno, "Could not read directory", name.get());
        // readdir gives the entries in no particular order. Sorting makes the result repeatable,
        // which the version hash of a secret depends on.
        std::sort(entries.begin(), entries.end());

        StringBuffer path(name.get());
        addPathSeparator(path);
        unsigned prefix = path.length();
        for (auto &entry : entries) {
            // Cuts the buffer back to the directory, so that "/a/x" is followed by "/a/y" and not
            // by "/a/xy".
            path.setLength(prefix);
            fullNames.append(path.append(entry.size(), entry.data()).text());
        }
    }

private:
    StringAttr name;
};

// A file on another machine that this process cannot reach.
class UnreachableFile final : public CInterfaceOf<IFile>
{
public:
    explicit UnreachableFile(const char *name) : name(name) {}

    const char *queryFilename() const override { return name.get(); }
    bool exists() override { return false; }
    bool isDirectory() override { return false; }
    bool isURL() const override { return isURLName(name.get()); }
    offset_t size() override { return unknownFileSize; }
    bool getModified(CDateTime &) override { return false; }
    // This method and moveTo() throw, because they have no result that could tell the caller about
    // the failure. The others answer as for a missing file.
    void setModified(const CDateTime &) override
    {
        throwSystemError(ENOENT, "Could not set the time of file", name.get());
    }
    IFileIO *open(IFOmode) override
    {
        // Callers look at errno when they get null.
        errno = ENOENT;
        return nullptr;
    }
    IMappedFile *openMapped() override
    {
        errno = ENOENT;
        return nullptr;
    }
    bool remove() override { return false; }
    void moveTo(const char *) override { throwSystemError(ENOENT, "Could not move file", name.get()); }
    bool makeDirectory() override { return false; }
    void getEntries(StringArray &) override {}

private:
    StringAttr name;
};

// Atomic, because one thread may set it while others create file objects.
std::atomic<IFile *(*)(const char *)> remoteFileProvider{nullptr};

IFile *createRemoteFile(const char *name)
{
    auto provider = remoteFileProvider.load();
    IFile *file = provider ? provider(name) : nullptr;
    // The provider may return null for a name that it does not handle, so the caller still gets an
    // object.
    return file ? file : new UnreachableFile(name);
}

} // namespace

// ENOTDIR means that a part of the path is a file and not a directory; a name that is too long
// cannot belong to an existing file either.
bool isMissingFile(int error) { return error == ENOENT || error == ENOTDIR || error == ENAMETOOLONG; }

// Compares size and modification time, but not device and inode, so a copy with the same time
// counts as a version of its source. If either time is a whole second, both are compared in
// seconds: 5.0 s matches 5.3 s. Otherwise microseconds decide: 5.1 s does not match 5.3 s, but a
// difference of some nanoseconds within one microsecond is ignored.
bool FileStamp::isVersionOf(const FileStamp &other) const
{
    constexpr int64_t microsecond = 1000, second = 1000000000;
    const bool isCoarse = modifiedNs % second == 0 || other.modifiedNs % second == 0;
    const int64_t unit = isCoarse ? second : microsecond;
    return size == other.size && modifiedNs / unit == other.modifiedNs / unit;
}

// Returns an empty stamp if the file is missing, and throws if it cannot be examined for another
// reason.
FileStamp getFileStamp(const char *path)
{
    struct stat info;
    return examine(path, info) ? stampOf(info) : FileStamp();
}

// This is the time of the last status change, which setModified() cannot set to a chosen value.
// Any failure gives 0.
int64_t getLastChangeNs(const char *path)
{
    struct stat info;
    return stat(path, &info) == 0 ? int64_t(info.st_ctim.tv_sec) * 1000000000 + info.st_ctim.tv_nsec : 0;
}

bool isURLName(const char *name)
{
    const char *scheme = name;
    while (isalnum(byte(*scheme)) || (scheme != name && strchr("+-.", *scheme) && *scheme))
        scheme++;
    return scheme != name && strncmp(scheme, "://", 3) == 0;
}

offset_t appendByCopy(IFileIO &to, IFile *from, offset_t pos, offset_t len)
{
    Owned<IFileIO> source(from->open(IFOread));
    if (!source)
        throwSystemError(errno, "Could not open file", from->queryFilename());
    const size32_t pieceSize = 0x100000;
    std::unique_ptr<byte[]> piece(new byte[pieceSize]);
    // The end is taken once, before the first write, because size() grows with the pieces. `added`
    // then serves as the offset in both files.
    offset_t end = to.size(), added = 0;
    while (added < len) {
        // The minimum is taken in 64 bits and narrowed afterwards. A `len` of 4 GiB that was
        // narrowed first would become 0 and end the copy.
        size32_t got = source->read(pos + added, size32_t(std::min<offset_t>(pieceSize, len - added)), piece.get());
        // The source is shorter than requested. The result tells the caller how much was really
        // added.
        if (!got)
            break;
        to.write(end + added, got, piece.get());
        added += got;
    }
    return added;
}

IFileIO *createExclusiveFile(const char *name, unsigned mode)
{
    // O_EXCL makes checking and creating one step, so two processes cannot both create the same
    // name.
    int fd = openLocal(name, O_RDWR | O_CREAT | O_EXCL, mode);
    return fd < 0 ? nullptr : new LocalFileIO(fd, name);
}

void dropCachedPages(IFileIO *file)
{
    // The cast gives null for a null pointer and for other kinds of files, which are both skipped.
    if (auto *local = dynamic_cast<LocalFileIO *>(file))
        local->dropPages();
}

static constexpr std::string_view temporaryPrefix = ".tmp-";
// Written as 24 hexadecimal digits, which gives names of 29 characters with the prefix.
// isTemporaryName() recognizes files by exactly this form.
static constexpr size_t numUniqueBytes = 12;

StringBuffer &getTemporaryName(const char *path, StringBuffer &out)
{
    byte unique[numUniqueBytes];
    secureRandom(sizeof(unique), unique);
    const char *name = strrchr(path, '/');
    // Keeps the directory, including its slash: "/data/x" gives "/data/.tmp-" and the digits, so a
    // later rename stays within one file system. A path without a slash gives just the name. The
    // file is not created here.
    out.append(name ? size_t(name + 1 - path) : 0, path).append(temporaryPrefix.size(), temporaryPrefix.data());
    return out.appendHex(sizeof(unique), unique);
}

static bool isTemporaryName(std::string_view name)
{
    // Tests length and digits too, so that other files which merely begin with the prefix are not
    // deleted.
    return name.starts_with(temporaryPrefix) && name.size() == temporaryPrefix.size() + 2 * numUniqueBytes &&
           name.find_first_not_of("0123456789abcdef", temporaryPrefix.size()) == name.npos;
}

void removeLeftTemporaries(const StringArray &files, unsigned seconds)
{
    const auto now = int64_t(getTimeStampNowValue() / 1'000'000); // time() may be a moment behind the times of files
    for (unsigned i = 0; i < files.length(); ++i) {
        const std::string_view path = files.item(i);
        struct stat info; // a copy gets the modification time of its source, but not the time of the change
        // Without a slash, rfind returns npos, and adding 1 gives 0, so the whole path is the
        // name. A change time that lies in the future gives a negative age, and the file stays. A
        // failed unlink is ignored.
        if (isTemporaryName(path.substr(path.rfind('/') + 1)) && lstat(files.item(i), &info) == 0 &&
            now - info.st_ctime >= seconds)
            unlink(files.item(i));
    }
}

// Splits "//host/dir/f" into the host and "/dir/f"; "//host" alone gets the path "/". Any other
// name, including a URL, becomes the path as it is.
void RemoteFilename::set(const char *name)
{
    endpoint = SocketEndpoint();
    host.clear();
    path.set(name);
    if (!name || strncmp(name, "//", 2) != 0)
        return;
    const char *hostStart = name + 2, *hostEnd = strchrnul(hostStart, '/');
    host.set(unsigned(hostEnd - hostStart), hostStart);
    path.set(*hostEnd ? hostEnd : "/");
    // The text of the host is kept only if it did not give an endpoint. isLocal() then returns
    // false, and getRemotePath() writes the name as it was given.
    if (endpoint.set(host.get()))
        host.clear();
}

void RemoteFilename::setEndpoint(const SocketEndpoint &newEndpoint)
{
    endpoint = newEndpoint;
    // Otherwise the old host would take precedence over the new endpoint in getRemotePath().
    host.clear();
}

bool RemoteFilename::isLocal() const
{
    return host.isEmpty() && !isNull() && !isURLName(path.get()) && (endpoint.isNull() || endpoint.address.isLocal());
}

// Makes a name that is valid on other machines, too. The host comes from the text, or else the
// endpoint, or else the address of this machine. Empty names and URLs are appended unchanged.
StringBuffer &RemoteFilename::getRemotePath(StringBuffer &out) const
{
    if (isNull() || isURLName(path.get()))
        return out.append(path.get());
    out.append("//");
    if (!host.isEmpty())
        out.append(host.get());
    else if (!endpoint.isNull())
        endpoint.getEndpointText(out);
    else
        queryHostAddress().getText(out);
    if (*path.get() != '/') { // other machines do not know the working directory of this process
        std::unique_ptr<char, void (*)(void *)> directory(get_current_dir_name(), free);
        out.append(directory.get());
        addPathSeparator(out);
    }
    return out.append(path.get());
}

bool findBelow(const char *directory, const char *name, StringBuffer &path)
{
    // A name with a leading slash would replace the root when the paths are joined, instead of
    // being appended to it.
    name += strspn(name, "/");
    std::error_code failed;
    const std::filesystem::path root = std::filesystem::weakly_canonical(directory, failed);
    std::filesystem::path found;
    // Resolves symbolic links and ".." before the comparison, so a link that leads out of the
    // directory is noticed. Parts at the end of the path need not exist.
    if (!failed)
        found = std::filesystem::weakly_canonical(*name ? root / name : root, failed);
    if (failed && !isMissingFile(failed.value()))
        throwSystemError(failed.value(), "Could not examine file", name);
    // For the root "/a/b", the path "/a/c" is "../c" relative to it and is refused, while "/a/b/c"
    // is "c" and is accepted. The root itself gives "." and is accepted, too.
    if (failed || *found.lexically_relative(root).begin() == "..")
        return false;
    path.append(found.c_str());
    return true;
}

IFile *createFileObject(const char *name)
{
    RemoteFilename parsed;
    parsed.set(name ? name : "");
    return createFileObject(parsed);
}

IFile *createFileObject(const RemoteFilename &name)
{
    StringBuffer path;
    // isLocal() returns false for an empty name, so that case is named here. It gives a LocalFile
    // instead of a request to the provider.
    if (name.isLocal() || name.isNull())
        return new LocalFile(name.getLocalPath(path).text());
    return createRemoteFile(name.getRemotePath(path).text());
}

// Affects objects that are created afterwards. Null turns remote names into an UnreachableFile
// again.
void setRemoteFileProvider(IFile *(*provider)(const char *name)) { remoteFileProvider = provider; }

// Tries the whole path first and creates parents only if one is missing. For "/a/b/c/" it drops
// the last slash and "c", calls itself with "/a/b/", and then repeats mkdir. If it returns false,
// errno tells the reason.
bool makeDirectoryPath(const char *path)
{
    if (mkdir(path, newDirectoryMode) == 0)
        return true;
    if (errno == ENOENT && *path) {
        const char *end = path + strlen(path);
        while (end > path && end[-1] == '/')
            end--;
        while (end > path && end[-1] != '/')
            end--;
        std::string parent(path, end);
        // A parent that is empty or consists of slashes cannot be created, which ends the
        // recursion.
        if (parent.empty() || parent.find_first_not_of('/') == std::string::npos || !makeDirectoryPath(parent.c_str()))
            return false;
        if (mkdir(path, newDirectoryMode) == 0)
            return true;
    }
    const int error = errno;
    struct stat info; // another process may have created it in the meantime
    // A directory that existed before the call is found here as well, because mkdir fails for it
    // with EEXIST.
    const bool isThere = stat(path, &info) == 0 && S_ISDIR(info.st_mode);
    // stat may have changed errno, and createUnlinkedFile() decides by its value.
    errno = error;
    return isThere;
}

// Creates a file that disappears when it is closed, even if the process crashes. It has no name of
// its own, so messages about it show the directory.
IFileIO *createUnlinkedFile(const char *directory)
{
    // Together with O_TMPFILE, O_EXCL means that the file cannot be given a name later.
    int fd = makeDirectoryPath(directory) ? openLocal(directory, O_RDWR | O_TMPFILE | O_EXCL, 0600) : -1;
    if (fd >= 0)
        return new LocalFileIO(fd, directory);
    if (errno != EOPNOTSUPP && errno != EISDIR)
        throwSystemError(errno, "Could not create a temporary file in", directory);

    // The file system does not support files without a name.
    StringBuffer name(directory);
    // getTemporaryName() replaces everything after the last slash. Without the separator,
    // "/var/work" would put the file into "/var".
    addPathSeparator(name);
    StringBuffer path;
    getTemporaryName(name.text(), path);
    Owned<IFileIO> file(createExclusiveFile(path.text(), 0600));
    // The file stays usable through its open descriptor after its name is gone, and its space is
    // released on closing.
    if (!file || unlink(path.text()) != 0)
        throwSystemError(errno, "Could not create a temporary file in", directory);
    return file.detach();
}
