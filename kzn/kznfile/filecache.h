// The cache of file parts for the whole process. It finds the best copy of each part and opens it when it is read. It
// limits the number of open files, and copies remote parts to the local disk.
#pragma once

#include "platform/io/file.h"

#include <atomic>
#include <functional>
#include <string>

class IDelayedFile;
class IPartDescriptor;

enum QuirnFileType
{
    QUIRN_KEY = 0,
    QUIRN_FILE = 1,
    QUIRN_PATCH = 2,
    QUIRN_BASEINDEX = 3
};

/// A part of a file. It is opened when it is first used, and again after it was closed because nobody used it. If one
/// copy fails, it continues with the next. It can only be read, by any number of threads.
class ILazyFileIO : public IFileIO
{
public:
    /// Its path on the local disk, even without a copy there; it never changes.
    virtual const char *queryFilename() const = 0;
    virtual bool isRemote() const = 0; ///< whether it is read from another place, as long as there is no local copy
    virtual IFile *getSource() = 0;    ///< new reference to the copy that is read now; opens it
    virtual IMappedFile *getMappedFile() = 0; ///< new reference; null for a remote part
    /// The part itself, for indexes that are opened when they are first used.
    virtual IDelayedFile *queryDelayedFile() = 0;
    virtual unsigned getFileIdx() const = 0; ///< index in the record of pages read; all ones if it is not recorded
    virtual unsigned getCrc() const = 0;     ///< checksum as published; 0 if unknown
    /// Whether the open file was damaged, and the file was restored since.
    virtual bool isRestored() const = 0;
    /// Returns why the copy on this machine is faulty: its disk fails, or it is damaged or gone. Empty if it is sound.
    virtual std::string getFault() const = 0;
    /// Whether it is faulty, and agents can answer without it.
    virtual bool isLeftAlone() const = 0;
};

/// A part does not exist: it is in no place, and its description has neither a size nor a time, which publishers note
/// when they see a part. Any other failure to open a part says that it may exist. The code is 1420 in both cases.
class IPartNotFound : public IException
{
};

/// Number of copies on this machine that were found to be faulty since the process began. While it is 0, no part is
/// left alone.
extern std::atomic<unsigned> faultyCopiesFound;

/// The cache. Its functions may be called by any thread.
class IQuirnFileCache : public IInterface
{
public:
    /// Returns a new reference. Lookups with the same local path, size and time get the same part, until another file
    /// takes this path. Callers that have the old part keep it. Throws error 1411 if the part is in use with another
    /// size or time, and its file is still there. Throws IPartNotFound if there is no such part.
    ///
    /// `lfn` is the name under which a failure is listed. `remoteLocations` says where to look if this cluster has no
    /// copy. `startFileCopy` allows copying a remote part to this node. The only part of a file and the last part of an
    /// index are copied at once.
    virtual ILazyFileIO *lookupFile(const char *lfn, QuirnFileType fileType, IPartDescriptor &part, unsigned numParts,
                                    unsigned channel, const StringArray &remoteLocations, bool startFileCopy) = 0;
    virtual ILazyFileIO *lookupLocalFile(const char *filename) = 0; ///< new reference; null if this part is not in use

    virtual void start() = 0; ///< starts background copies, and closing idle handles
    virtual void loadSavedOsCacheInfo() = 0;
    virtual void startCacheReporter() = 0;
    /// Finds out which faulty copies can be read again. Returns true if there are others.
    virtual bool testFaultyCopies() = 0;
    /// Removes copies that this node has made of files that are no longer in the catalogue.
    virtual void removeOldCopies() = 0;

    // For operators
    virtual void closeExpired(bool remote) = 0; // closes idle handles of this kind soon
    virtual unsigned numFilesToCopy() const = 0;
    /// Calls visit(name, "Key" or "File") for each file that could not be opened, and with the path of each copy that
    /// is faulty now.
    virtual void forEachFileError(const std::function<void(const char *name, const char *type)> &visit) const = 0;
    /// Removes the empty directories below `directory`, and `directory` itself unless it is `baseDirectory`. Lists them
    /// in `info`.
    virtual void flushUnusedDirectories(const char *baseDirectory, const char *directory, StringBuffer &info) = 0;
    /// Appends what is known about the page cache, as the content of a "CacheInfo" element. Channel -1 stands for all
    /// channels.
    virtual void reportOsCache(StringBuffer &out, unsigned channel) const = 0;
    virtual void clearOsCache() = 0; // forgets what is known about the page cache
    virtual void warmOsCache(const char *cacheInfo) = 0;

    // For its file parts
    virtual void noteRead(unsigned fileIdx, offset_t pos, offset_t length) = 0;
    virtual void removeCache(const ILazyFileIO *file) = 0; ///< called when the part is being destroyed
    virtual void noteFaulty(ILazyFileIO *file) = 0;        ///< links it
};
IQuirnFileCache *queryFileCache(); ///< borrowed; created when first used
void stopFileCache();              ///< ends the threads of the cache; can be called again

/// Returns how many bytes an index may have that each node keeps in memory and reads without help, if its disk has all
/// parts. Half of the node's memory has room for 128 of them.
uint64_t getSmallIndexSize();

void releaseAgentDynamicFileCache();
