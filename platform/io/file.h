// Files and directories: names (IFile), open files (IFileIO), and operations on whole files. A failed system call
// throws an exception whose code is the error number and whose text is "what failed: name". Only functions for names
// report a missing file in another way. If it cannot be found out whether the file exists, they throw, too.
#pragma once
#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/core/types.h"
#include "platform/io/socket.h"

class CDateTime;
class IFile;
class IPropertyTree;
class StringArray;
enum StatisticKind : uint16_t;

constexpr offset_t unknownFileSize = ~(offset_t)0;

// Whether the error number of a failed call says that there is no such file. All other numbers leave that open.
bool isMissingFile(int error);

// Identifies the file that a path on this machine leads to. The stamp changes if another file gets this name, or if the
// file is changed. It is empty if there is no file.
struct FileStamp
{
    uint64_t device = 0, inode = 0; // 0: there is no file
    int64_t modifiedNs = 0;
    offset_t size = 0;

    bool exists() const { return inode != 0; }
    bool isOf(const FileStamp &other) const { return inode == other.inode && device == other.device; }
    // Returns whether this can be a copy of the other file. A copy has the same size and the same time, compared as
    // precisely as both disks store it.
    bool isVersionOf(const FileStamp &other) const;
    bool operator==(const FileStamp &) const = default;
};
FileStamp getFileStamp(const char *path);
// Returns when the file or its properties were last changed, in ns, or 0 if that is not known. Unlike the time in the
// stamp, nobody can set this time, so it shows that a file was restored.
int64_t getLastChangeNs(const char *path);

enum IFOmode
{
    IFOcreate, // creates the file, or empties an existing one
    IFOread,
    IFOwrite // keeps the content, and creates the file if it does not exist
};
enum IFEflags : unsigned
{
    IFEnone = 0
};

class IFileIO : public IInterface
{
public:
    // Returns how many bytes were read, which are fewer than `len` only at the end of the file. Any number of threads
    // may read at the same time.
    virtual size32_t read(offset_t pos, size32_t len, void *data) = 0;
    virtual offset_t size() = 0;
    // Writes all bytes, or throws.
    virtual size32_t write(offset_t pos, size32_t len, const void *data) = 0;
    // Appends a part of `from` to this file, and returns how many bytes were added.
    virtual offset_t appendFile(IFile *from, offset_t pos = 0, offset_t len = unknownFileSize) = 0;
    virtual void setSize(offset_t size) = 0;
    // Writes the data to the disk, and not only to the system's cache.
    virtual void flush() = 0;
    // Reports write errors that the system found late. Later calls fail, but closing again does nothing.
    virtual void close() = 0;
    // Returns how many reads and writes there were, their bytes and their times. Returns 0 for any other kind.
    virtual uint64_t getStatistic(StatisticKind kind) = 0;
};

// A file that is mapped into memory. If a page cannot be read, because the file was truncated or the disk failed, the
// page contains zeros from then on. The last `mark` bytes then contain zeros, too. So a reader that checks these bytes
// can tell whether the data is valid.
class IMappedFile : public IInterface
{
public:
    static constexpr size_t mark = 0x10000;

    virtual const byte *queryData() const = 0;
    virtual size_t querySize() const = 0;
    // Returns whether a part could not be read. That part stays lost in this mapping, even if the file is repaired.
    virtual bool isDamaged() const = 0;
    // Returns whether this file has changed since it was mapped or since the last call. Only one thread at a time may
    // call it.
    virtual bool wasChanged() = 0;
};

// The name of a file. It does not open the file, and any thread may use it.
class IFile : public IInterface
{
public:
    virtual const char *queryFilename() const = 0;
    virtual bool exists() = 0;
    virtual bool isDirectory() = 0;
    virtual bool isURL() const = 0;
    // Returns unknownFileSize if the file does not exist, or is a pipe.
    virtual offset_t size() = 0;
    // Returns false if the file does not exist, or its time is not known.
    virtual bool getModified(CDateTime &out) = 0;
    virtual void setModified(const CDateTime &time) = 0;
    // Returns a new reference. Returns null if the file cannot be opened, and errno tells why: see isMissingFile.
    [[nodiscard]] virtual IFileIO *open(IFOmode mode) = 0;
    // Maps the whole file, read-only. Returns null if `open` would, and for remote files.
    virtual IMappedFile *openMapped() = 0;
    // Removes a file, a link or an empty directory. Returns false if it did not exist or is not empty.
    virtual bool remove() = 0;
    // Renames the file within one file system, and replaces an existing file with the new name.
    virtual void moveTo(const char *newName) = 0;
    // Creates the directory and all its parents. Returns true if the directory exists afterwards.
    virtual bool makeDirectory() = 0;
    // Appends the full names, sorted. Appends nothing if the directory does not exist.
    virtual void getEntries(StringArray &fullNames) = 0;
};

// The name of a file on this or another machine: "//host/path", or a plain path on this machine.
class RemoteFilename
{
public:
    void set(const char *name);
    // Uses the same path on another node.
    void setEndpoint(const SocketEndpoint &endpoint);
    // Returns a null endpoint for a plain path, and for a host that could not be resolved.
    const SocketEndpoint &queryEndpoint() const { return endpoint; }
    bool isLocal() const;
    bool isNull() const { return path.isEmpty(); }
    StringBuffer &getLocalPath(StringBuffer &out) const { return out.append(path.get()); }
    StringBuffer &getRemotePath(StringBuffer &out) const;

private:
    SocketEndpoint endpoint;
    StringAttr host; // as it was given; kept only until it is resolved
    StringAttr path;
};

// Appends the path of a name below a directory, with all links resolved. Returns false if the name or a link leads
// outside of the directory.
bool findBelow(const char *directory, const char *name, StringBuffer &path);

// `name` is a local path, "//host/path" or a URL.
IFile *createFileObject(const char *name);
IFile *createFileObject(const RemoteFilename &name);
// Sets the function that creates the files of other hosts and of URLs. If there is none, or if it returns null, such
// files do not exist.
void setRemoteFileProvider(IFile *(*provider)(const char *name));

// Tells copyFile to remove the pages of the source (read) or of the target (write) from the system's cache.
enum CFflags : unsigned
{
    CFnone = 0,
    CFflush_read = 1,
    CFflush_write = 2,
    CFflush_rdwr = 3
};
enum CFPmode
{
    CFPcontinue = 0,
    CFPcancel = 1
};
class ICopyFileProgress
{
public:
    virtual CFPmode onProgress(offset_t copied, offset_t total) = 0;
};
// If a file is written in pieces of this size from its start on, the system's cache keeps it in pages of this size.
// Random reads in a mapped file then wait less often for memory.
constexpr size32_t largePageSize = 0x200000;
// Copies a file with its modification time. The target gets its name only when it is complete. Returns false if the
// copy was cancelled.
bool copyFile(IFile *target, IFile *source, size32_t bufferSize = largePageSize, ICopyFileProgress *progress = nullptr,
              unsigned flags = CFnone);
// Throws if it fails, for example because the target exists.
void createHardLink(const char *target, const char *source);
bool makeDirectoryPath(const char *path);
// Makes sure that a new or changed name survives a power failure.
void syncDirectoryOf(const char *path);
// Returns how much space this user can still use in the file system of the directory.
uint64_t freeBytesAt(const char *directory);

// While these functions write a file, it has a temporary name. Removes those of the files that have such a name, and
// that nobody has changed for so long: their processes were killed.
void removeLeftTemporaries(const StringArray &files, unsigned seconds = 3600);
// Replaces a file so that readers see either the old content or the new one, even after a crash. Creates the directory
// if it does not exist.
void atomicWriteFile(const char *path, const char *text);
void atomicWriteFile(const char *path, size_t len, const void *data);
// Appends the content. Returns false and sets errno if there is no such file, or only a directory. It also works for
// files that report no size (/proc, /sys).
bool readWholeFile(const char *path, StringBuffer &out, size32_t limit = 0x40000000);
void savePTreeAsXML(const char *path, const IPropertyTree *tree, unsigned flags = 1 /* ptw_format */);

// Runs a command without a shell and waits for it. `input` may be null. Up to 1 MiB of its output and its errors are
// appended to `output`. Returns the exit code, or 127 if the command was not started.
unsigned runExternalCommand(const char *commandLine, const char *directory, const char *input, StringBuffer &output);

// The sentinel is a file that tells other programs that this process is serving requests. The functions accept null,
// and then do nothing.
IFile *createSentinelTarget();
void removeSentinelFile(IFile *sentinel);
void writeSentinelFile(IFile *sentinel);

// Creates a file without a name, for data that does not fit in memory, and the directory if it does not exist. The file
// is deleted with its last reference.
IFileIO *createUnlinkedFile(const char *directory);
