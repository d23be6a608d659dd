// Files and directories: names (IFile), open files (IFileIO), and the whole-file operations built on them.
// A failed system call is an exception with the error number as code and "what failed: name" as text.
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

// The file that a path of this machine leads to: one that takes its name has another stamp, and so has the same one
// once it was changed.
struct FileStamp
{
    uint64_t device = 0, inode = 0; // 0: there is none
    int64_t modifiedNs = 0;
    offset_t size = 0;

    bool exists() const { return inode != 0; }
    bool isOf(const FileStamp &other) const { return inode == other.inode && device == other.device; }
    // A copy has the size of its source, and its time as finely as both disks keep it.
    bool isVersionOf(const FileStamp &other) const;
    bool operator==(const FileStamp &) const = default;
};
FileStamp getFileStamp(const char *path);

enum IFOmode
{
    IFOcreate, // create or truncate
    IFOread,
    IFOwrite // content kept; made when missing
};
enum IFEflags : unsigned
{
    IFEnone = 0
};

class IFileIO : public IInterface
{
public:
    // Bytes read; fewer than asked only at the end. Any number of threads at once.
    virtual size32_t read(offset_t pos, size32_t len, void *data) = 0;
    virtual offset_t size() = 0;
    // All of it, or an exception.
    virtual size32_t write(offset_t pos, size32_t len, const void *data) = 0;
    // Copies a part of `from` behind the end of this file; the bytes added.
    virtual offset_t appendFile(IFile *from, offset_t pos = 0, offset_t len = unknownFileSize) = 0;
    virtual void setSize(offset_t size) = 0;
    // To the disk, not only to the system.
    virtual void flush() = 0;
    // Reports late write errors. Later calls fail; closing again does nothing.
    virtual void close() = 0;
    // Reads, writes, their bytes and times; 0 for any other kind.
    virtual uint64_t getStatistic(StatisticKind kind) = 0;
};

// A page that cannot be read any more, for the file was cut off or the disk failed, holds zeros from then on, and so do
// the last `mark` bytes: whoever keeps an eye on them knows whether to believe what he read.
class IMappedFile : public IInterface
{
public:
    static constexpr size_t mark = 0x10000;

    virtual const byte *queryData() const = 0;
    virtual size_t querySize() const = 0;
    // Some of it could not be read, and stays lost here whatever becomes of the file.
    virtual bool isDamaged() const = 0;
    // That very file was changed since it was mapped, or since the last call. One caller at a time.
    virtual bool wasChanged() = 0;
};

// A name: opens nothing by itself, and may be used from any thread.
class IFile : public IInterface
{
public:
    virtual const char *queryFilename() const = 0;
    virtual bool exists() = 0;
    virtual bool isDirectory() = 0;
    virtual bool isURL() const = 0;
    // None when it cannot be read. A network file system may know size and time from before; this asks it anew.
    virtual FileStamp getStamp() = 0;
    // unknownFileSize when it does not exist.
    virtual offset_t size() = 0;
    // False: unknown.
    virtual bool getModified(CDateTime &out) = 0;
    virtual void setModified(const CDateTime &time) = 0;
    // A new reference; null when it cannot be opened, and errno says why.
    [[nodiscard]] virtual IFileIO *open(IFOmode mode) = 0;
    // The whole file, read only; null as for open, and for remote files.
    virtual IMappedFile *openMapped() = 0;
    // File, link or empty directory. False when it did not exist or is not empty.
    virtual bool remove() = 0;
    // Within one file system; replaces what has the new name.
    virtual void moveTo(const char *newName) = 0;
    // With all parents. True when it exists afterwards.
    virtual bool makeDirectory() = 0;
    // Full names, sorted. Nothing when there is no such directory.
    virtual void getEntries(StringArray &fullNames) = 0;
};

// A file of this or another machine: "//host/path", or a plain path of this one.
class RemoteFilename
{
public:
    void set(const char *name);
    // Points the same path at another node.
    void setEndpoint(const SocketEndpoint &endpoint);
    // Null for a plain path, and for a host that could not be resolved.
    const SocketEndpoint &queryEndpoint() const { return endpoint; }
    bool isLocal() const;
    bool isNull() const { return path.isEmpty(); }
    StringBuffer &getLocalPath(StringBuffer &out) const { return out.append(path.get()); }
    StringBuffer &getRemotePath(StringBuffer &out) const;

private:
    SocketEndpoint endpoint;
    StringAttr host; // as given, kept only while it is not resolved
    StringAttr path;
};

// Appends the path of a name below a directory, with its links resolved. False when it, or a link, leads out of that.
bool findBelow(const char *directory, const char *name, StringBuffer &path);

// A local path, "//host/path" or a URL.
IFile *createFileObject(const char *name);
IFile *createFileObject(const RemoteFilename &name);
// Makes the files of other hosts and URLs. Without one, or when it answers null, such a file does not exist.
void setRemoteFileProvider(IFile *(*provider)(const char *name));

// After copying, drop the pages of the source (read) or of the target (write) from the page cache again.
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
    // The copy is whole, and is about to get its name.
    virtual CFPmode onWhole(const FileStamp &) { return CFPcontinue; }
};
// The system's cache keeps what is written in such pieces, from the start of a file on, in pages of that size. Who reads
// here and there in a mapped file then waits less often for memory.
constexpr size32_t largePageSize = 0x200000;
// The target has its name only when it is whole, with the source's modification time. False: cancelled.
bool copyFile(IFile *target, IFile *source, size32_t bufferSize = largePageSize, ICopyFileProgress *progress = nullptr,
              unsigned flags = CFnone);
// Throws when it cannot, also when the target exists.
void createHardLink(const char *target, const char *source);
bool makeDirectoryPath(const char *path);
// A new or changed name outlasts a loss of power only then.
void syncDirectoryOf(const char *path);
// Of the directory's file system, for this user.
uint64_t freeBytesAt(const char *directory);

// Readers see the old content or the new one, also after a crash. Makes the directory when it is missing.
void atomicWriteFile(const char *path, const char *text);
void atomicWriteFile(const char *path, size_t len, const void *data);
// Appends the content; false when the file cannot be opened. Also for files that report no size (/proc, /sys).
bool readWholeFile(const char *path, StringBuffer &out, size32_t limit = 0x40000000);
void savePTreeAsXML(const char *path, const IPropertyTree *tree, unsigned flags = 1 /* ptw_format */);

// Runs a command without a shell and waits for it. `input` may be null. Output and errors are appended to `output`, at
// most 1 MiB. The exit code; 127 when it was not started.
unsigned runExternalCommand(const char *commandLine, const char *directory, const char *input, StringBuffer &output);

// The sentinel tells the outside that this process is serving. All take null, and then do nothing.
IFile *createSentinelTarget();
void removeSentinelFile(IFile *sentinel);
void writeSentinelFile(IFile *sentinel);

// A file without a name, gone with its last reference: for what does not fit in memory.
IFileIO *createUnlinkedFile(const char *directory);
