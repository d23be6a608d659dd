#pragma once

#include "kzn/kzn/settingindex.h"
#include "kzn/kznfile/filecache.h"
#include "platform/core/clock.h"
#include "platform/index/keyindex.h"
#include "platform/observe/statistics.h"
#include "platform/threads/lock.h"

#include <optional>

/// What is published about a part. Each copy is compared with it before it is read.
struct PartVersion
{
    offset_t size = unknownFileSize; // size in the file; not compared for a compressed part
    CDateTime modified;              // null if unknown
    bool isCompressed = false;
    bool isKey = false;
    unsigned crc = 0; // 0 if unknown

    bool isSameTime(const CDateTime &other) const;
    bool isMetBy(const PartVersion &present) const
    {
        return (size == unknownFileSize || size == present.size) && isSameTime(present.modified);
    }
};

PartVersion getVersion(IPartDescriptor &part);

enum QuirnFileStatus
{
    FileSizeMismatch = 0,
    FileDateMismatch = 1,
    FileIsValid = 3,
    FileNotFound = 4
};
QuirnFileStatus fileUpToDate(IFile &file, const PartVersion &version);
/// Returns nothing if nobody can tell at the moment whether there is such a file, and which.
std::optional<FileStamp> lookAtFile(const char *path);

// These are for the whole process; numFilesOpen has one number for local and one for remote parts
extern std::atomic<unsigned> numFilesOpen[NumLocalities];
/// Number of files that were opened again after they had been closed because nobody used them.
extern std::atomic<unsigned> filesReopened;
extern std::atomic<uint64_t> reopenedDelayNs; // total time for which these files had been closed

/// A part with the places from which it can be read, in order of preference. It reads from one of them at a time. If
/// that fails, it continues with the next one, and begins again after the last. When it has been copied to its target,
/// only the target is left.
///
/// A reader keeps a reference to the copy from which it reads, so the copy may be closed or replaced in the meantime.
class CQuirnLazyFileIO final : public CFindable, public ILazyFileIO, public IDelayedFile
{
public:
    COUNT_THROUGH(CFindable)
    CQuirnLazyFileIO(IFile *target, const PartVersion &version); // links both; add sources before you use it
    ~CQuirnLazyFileIO() override;
    void beforeDispose() override;

    // Call these only before it is shared
    void addSource(IFile *taken);
    void setRemote(bool isRemote) { remote = isRemote; }
    void setStamp(const FileStamp &stamp) // stamp of the target, if that is the source
    {
        LockScope block(stampLock);
        found = stamp;
    }
    /// Says that agents can answer without this machine's copy.
    void setReplaceable(bool is) { isReplaceable = is; }
    void setCache(IQuirnFileCache *cache, unsigned fileIdx); // links the cache

    size32_t read(offset_t pos, size32_t len, void *data) override;
    offset_t size() override;
    size32_t write(offset_t, size32_t, const void *) override;
    offset_t appendFile(IFile *, offset_t, offset_t) override;
    void setSize(offset_t) override;
    void flush() override {} // nothing is written
    void close() override;   // closes it until its next use
    uint64_t getStatistic(StatisticKind kind) override;

    const char *queryFilename() const override { return target->queryFilename(); }
    bool isRemote() const override { return remote; }
    IFile *getSource() override { return getOpenCopy()->source.getLink(); }
    IMappedFile *getMappedFile() override;
    IFileIO *getFileIO() override { return linked<IFileIO>(this); }
    IDelayedFile *queryDelayedFile() override { return this; }
    uint64_t getVersion() const override { return id; }
    unsigned getFileIdx() const override { return fileIdx; }
    unsigned getCrc() const override { return version.crc; }

    // A copy on this machine that cannot be read, or is damaged, is faulty until it can be read again or was restored.
    void noteDamage(const char *message) override { noteFault({message, 0, 0, true}); }
    std::string getFault() const override;
    bool isLeftAlone() const override { return hasFault && isReplaceable; }
    /// Returns false if it is still faulty.
    bool testAgain();

    /// Whether another file has its name on the local disk now, or the file was changed. Also true if nobody can tell.
    bool isReplaced() const;
    bool isRestored() const override;
    /// Whether the file was truncated while it was mapped. What was read at that time is lost, whatever the file
    /// contains now.
    bool isDamaged() const;
    /// Whether the file cannot be found by its name any more, so that its readers need the open handle.
    bool hasLostName() const;

    using CFindable::isAliveAndLink;
    const PartVersion &queryVersion() const { return version; }
    IFile &queryTarget() const { return *target; }
    void checkOpen() { (void)getOpenCopy(); } // throws error 1420 if no source can be opened
    bool isOpen() const { return open; }
    /// Whether nobody has used it yet, and it is not known to be missing.
    bool isUnused() const { return !open && !remote && !lastAccess && !reloadAskedAt; }
    uint64_t getLastAccessed() const { return lastAccess; } // nanosecond tick; 0 if it was never used

    // For copying it to its target
    /// Copies from its first source if that can be read; throws error 1420 if no source can be opened.
    void startCopying();
    void stopCopying() { copying = false; }
    bool isCopying() const { return copying; }
    /// Makes the target a link to a source. Returns false if that is not possible.
    bool createHardFileLink();
    /// Returns false, and keeps the sources, if the target is not the right version.
    bool copyComplete();

private:
    struct OpenCopy : public CInterface
    {
        Linked<IFile> source;
        Owned<IFileIO> io;
        SettingLocality kind; // the kind as which it is counted in numFilesOpen
    };

    Owned<OpenCopy> getOpenCopy();
    void openAnySource() NEEDS_LOCK(crit);
    bool openDeleted() NEEDS_LOCK(crit);
    void dump() const NEEDS_LOCK(crit); // writes its sources to the log
    QuirnFileStatus openSource(IFile &source) NEEDS_LOCK(crit);
    FileStamp getStamp() const
    {
        LockScope block(stampLock);
        return found;
    }
    void askForReload();
    struct Fault
    {
        std::string reason;
        offset_t pos;
        size32_t length;       // of what could not be read; 0: it could not be opened
        bool isDamage;         // it can be read, but is not what was written
        int64_t changedNs = 0; // the file's last change before the fault was noted
    };
    void noteFault(Fault found);
    void noteOpen() NEEDS_LOCK(crit);
    void closeCopy() NEEDS_LOCK(crit);
    void leaveSource(const OpenCopy &failed);

    const Linked<IFile> target;
    const PartVersion version;
    const uint64_t id; // unique in this process
    /// May be null. It does not change after the part was shared, and neither do the next two.
    Linked<IQuirnFileCache> cached;
    unsigned fileIdx = NotFound;
    bool isReplaceable = false;

    mutable BriefMutex faultLock;
    Fault fault GUARDED_BY(faultLock); // valid if `hasFault` is set
    std::atomic<bool> hasFault{false};
    mutable BriefMutex stampLock;
    /// Stamp of the file that is being read. Not set for a source whose stamp does not matter.
    FileStamp found GUARDED_BY(stampLock);
    mutable CriticalSection crit; // held while a source is opened, which may take long
    IArrayOf<IFile> sources GUARDED_BY(crit);
    unsigned currentIdx GUARDED_BY(crit) = 0; // the source in use, or the next one to try
    Owned<OpenCopy> current GUARDED_BY(crit); // null while the part is closed
    Owned<IMappedFile> mapped GUARDED_BY(crit);
    /// Statistics of the copies that were closed.
    CRuntimeStatisticCollection fileStats GUARDED_BY(crit){diskLocalStatistics};

    std::atomic<uint64_t> lastAccess{0};
    std::atomic<bool> open{false}; // whether `current` is set
    std::atomic<bool> remote{false};
    std::atomic<bool> copying{false};
    std::atomic<uint64_t> reloadAskedAt{0}; // nanosecond tick; 0 if it was never asked
};
