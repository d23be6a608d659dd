#pragma once

#include "kzn/kzn/settingindex.h"
#include "kzn/kznfile/filecache.h"
#include "kzn/kznfile/originals.h"
#include "platform/core/clock.h"
#include "platform/index/keyindex.h"
#include "platform/observe/statistics.h"
#include "platform/threads/lock.h"

/// What is published of a part: every copy is tested for it before it is read.
struct PartVersion
{
    offset_t size = unknownFileSize; // in the file; not tested of a compressed part
    CDateTime modified;              // null: unknown
    bool isCompressed = false;
    bool isKey = false;
    unsigned crc = 0; // 0: unknown

    bool isSameTime(const CDateTime &other) const;
    bool isMetBy(const PartVersion &present) const
    {
        return (size == unknownFileSize || size == present.size) && isSameTime(present.modified);
    }
};

enum QuirnFileStatus
{
    FileSizeMismatch = 0,
    FileDateMismatch = 1,
    FileIsValid = 3,
    FileNotFound = 4
};
QuirnFileStatus fileUpToDate(IFile &file, const PartVersion &version, bool autoDisconnect);

// Of the whole process; local and remote parts by SettingLocality
extern std::atomic<unsigned> numFilesOpen[NumLocalities];
extern std::atomic<unsigned> filesReopened;   // since the start, after they had been closed for want of use
extern std::atomic<uint64_t> reopenedDelayNs; // for how long those had been closed, together

/// A part with the places where it can be read, in order of preference. It reads one of them at a time and goes on to
/// the next, round and round, when that one fails. When a copy to the target is complete, only the target is left.
///
/// A reader holds on to the copy from which it reads, so that it may be closed or replaced meanwhile.
class CQuirnLazyFileIO final : public CFindable, public ILazyFileIO, public IDelayedFile
{
public:
    COUNT_THROUGH(CFindable)
    CQuirnLazyFileIO(IFile *target, const PartVersion &version); // links; add sources before it is used
    ~CQuirnLazyFileIO() override;
    void beforeDispose() override;

    // Only before it is shared
    void addSource(IFile *taken);
    void setRemote(bool isRemote) { remote = isRemote; }
    void setStamp(const FileStamp &stamp) // of the target, when that is the source
    {
        LockScope block(stampLock);
        found = stamp;
    }
    /// Where it comes from, when that alone tells its version. `isOriginal`: it lies here in its own right.
    void setPlaces(const SourcePlaces &all, bool isOriginal)
    {
        places = all;
        followsOriginal = !isOriginal && !all.empty();
    }
    void setCache(IQuirnFileCache *cache, unsigned fileIdx); // links

    size32_t read(offset_t pos, size32_t len, void *data) override;
    offset_t size() override;
    size32_t write(offset_t, size32_t, const void *) override;
    offset_t appendFile(IFile *, offset_t, offset_t) override;
    void setSize(offset_t) override;
    void flush() override {} // nothing is written
    void close() override;   // until its next use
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

    /// Another file has its name on the local disk by now, or it was changed.
    bool isReplaced() const;
    bool isOutdated() const override;
    /// It was cut while it was mapped: what was read then is lost, whatever the file holds by now.
    bool isDamaged() const;
    /// Nobody finds the file by its name any more: whoever reads it needs the handle.
    bool hasLostName() const;

    const SourcePlaces &queryPlaces() const { return places; }
    bool isFollowing() const { return followsOriginal && !isLeftBehind; } // an original elsewhere
    void noteOriginal(const FileStamp &present);                          // what lies there now

    using CFindable::isAliveAndLink;
    const PartVersion &queryVersion() const { return version; }
    IFile &queryTarget() const { return *target; }
    void checkOpen() { (void)getOpenCopy(); } // 1420 when no source can be opened
    bool isOpen() const { return open; }
    bool isUnused() const { return !open && !remote && !lastAccess && !reloadAskedAt; } // and not known to be lost
    uint64_t getLastAccessed() const { return lastAccess; }                             // nanosecond tick; 0: never

    // While it is copied to its target
    void startCopying(); // from its first source if that can be read; 1420
    void stopCopying() { copying = false; }
    bool isCopying() const { return copying; }
    bool isWanted(const FileStamp &copy) const; // it is what its readers know, and they are not the last ones
    bool createHardFileLink();                  // makes the target a link to a source; false: it cannot be
    bool copyComplete();                        // false: the target is not this version, and the sources stay

private:
    struct OpenCopy : public CInterface
    {
        Linked<IFile> source;
        Owned<IFileIO> io;
        SettingLocality kind; // as counted in numFilesOpen
    };

    Owned<OpenCopy> getOpenCopy();
    void openAnySource() NEEDS_LOCK(crit);
    void dump() const NEEDS_LOCK(crit); // its sources, to the log
    QuirnFileStatus openSource(IFile &source) NEEDS_LOCK(crit);
    QuirnFileStatus testSource(IFile &source, FileStamp &stamp) const;
    bool isAtTarget() const NEEDS_LOCK(crit) { return sources.length() == 1 && sources.item(0) == target.get(); }
    bool isRestored() const;
    FileStamp getStamp() const
    {
        LockScope block(stampLock);
        return found;
    }
    void askForReload();
    void noteOpen() NEEDS_LOCK(crit);
    void closeCopy() NEEDS_LOCK(crit);
    void leaveSource(const OpenCopy &failed);

    const Linked<IFile> target;
    const PartVersion version;
    const uint64_t id;              // never used again
    Linked<IQuirnFileCache> cached; // may be null; constant once it is shared, as is fileIdx
    unsigned fileIdx = NotFound;
    SourcePlaces places; // constant, too, as is the next
    bool followsOriginal = false;

    mutable BriefMutex stampLock;
    FileStamp found GUARDED_BY(stampLock); // of what is read; none for a source that needs no look
    mutable CriticalSection crit;          // is held while a source is opened, which may take long
    IArrayOf<IFile> sources GUARDED_BY(crit);
    unsigned currentIdx GUARDED_BY(crit) = 0; // the source in use, or the next to try
    Owned<OpenCopy> current GUARDED_BY(crit); // null while closed
    Owned<IMappedFile> mapped GUARDED_BY(crit);
    CRuntimeStatisticCollection fileStats GUARDED_BY(crit){diskLocalStatistics}; // of the copies that were closed

    std::atomic<uint64_t> lastAccess{0};
    std::atomic<bool> open{false}; // `current` is not null
    std::atomic<bool> remote{false};
    std::atomic<bool> copying{false};
    std::atomic<bool> isLeftBehind{false};  // its original was replaced
    std::atomic<uint64_t> reloadAskedAt{0}; // nanosecond tick; 0: never
};
