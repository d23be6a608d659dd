// The process-wide cache of file parts: it finds the best copy of each, opens it when it is read, keeps the number of
// open files in bounds, and brings remote parts to the local disk.
#pragma once

#include "platform/io/file.h"

#include <functional>

class IDelayedFile;
class IPartDescriptor;

enum QuirnFileType
{
    QUIRN_KEY = 0,
    QUIRN_FILE = 1,
    QUIRN_PATCH = 2,
    QUIRN_BASEINDEX = 3
};

/// A part of a file. It opens with its first use, and again after it was closed for a while; when one copy fails, it
/// goes on with the next. Only for reading, by any number of threads.
class ILazyFileIO : public IFileIO
{
public:
    virtual const char *queryFilename() const = 0; ///< where it is, or would be, on the local disk: its name for ever
    virtual bool isRemote() const = 0;             ///< read from another place until a copy has come
    virtual IFile *getSource() = 0;                ///< new reference: the copy that is read now; opens it
    virtual IMappedFile *getMappedFile() = 0;      ///< new reference; null for a remote part
    virtual IDelayedFile *queryDelayedFile() = 0;  ///< itself, for indexes that open with their first use
    virtual unsigned getFileIdx() const = 0;       ///< in the record of pages read; all ones: not recorded
    virtual unsigned getCrc() const = 0;           ///< as published; 0: unknown
    /// Its original on another machine was replaced, or what is open was damaged in place and the file is as it was.
    virtual bool isOutdated() const = 0;
};

/// Any thread.
class IQuirnFileCache : public IInterface
{
public:
    /// New reference. The same part for the same local place, size and time, until another file lies there: then who
    /// has the old one keeps it. 1411: it is in use with another size or time than is wanted, and still lies there.
    /// `lfn`: under which a failure is listed. `remoteLocations`: where to look when this cluster has no copy.
    /// `startFileCopy`: a remote part may be copied here, the only or last one of an index at once.
    virtual ILazyFileIO *lookupFile(const char *lfn, QuirnFileType fileType, IPartDescriptor &part, unsigned numParts,
                                    unsigned channel, const StringArray &remoteLocations, bool startFileCopy) = 0;
    virtual ILazyFileIO *lookupLocalFile(const char *filename) = 0; ///< new; null: no such part is in use

    virtual void start() = 0; ///< background copies and the closing of idle handles
    virtual void loadSavedOsCacheInfo() = 0;
    virtual void startCacheReporter() = 0;
    /// Finds out which parts have originals on other machines that were replaced: see originals.h. Waits for these.
    virtual void lookAtOriginals() = 0;
    /// Those that the node has made, of files that the catalogue does not have any more.
    virtual void removeOldCopies() = 0;

    // For operators
    virtual void closeExpired(bool remote) = 0; // idle handles of that kind, soon
    virtual unsigned numFilesToCopy() const = 0;
    /// visit(name, "Key" or "File") for each file that could not be opened.
    virtual void forEachFileError(const std::function<void(const char *name, const char *type)> &visit) const = 0;
    /// Removes the empty directories below `directory`, and itself unless it is `baseDirectory`; lists them in `info`.
    virtual void flushUnusedDirectories(const char *baseDirectory, const char *directory, StringBuffer &info) = 0;
    /// What is known of the page cache, as the content of a "CacheInfo" element. Channel -1: all.
    virtual void reportOsCache(StringBuffer &out, unsigned channel) const = 0;
    virtual void clearOsCache() = 0; // forgets what is known
    virtual void warmOsCache(const char *cacheInfo) = 0;

    // For its file parts
    virtual void noteRead(unsigned fileIdx, offset_t pos, offset_t length) = 0;
    virtual void removeCache(const ILazyFileIO *file) = 0; ///< it is going
};
IQuirnFileCache *queryFileCache(); ///< borrowed; made on first use
void stopFileCache();              ///< ends its threads; repeatable

void releaseAgentDynamicFileCache();
