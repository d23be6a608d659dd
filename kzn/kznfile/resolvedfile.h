#pragma once

#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/core/types.h"
#include "platform/runtime/fileformat.h"
#include "platform/runtime/translationmode.h"

#include <functional>
#include <string>

class CDateTime;
class CatalogueChanges;
class IFileIOArray;
class IFilePartMap;
class IInMemoryIndexManager;
class IKeyArray;
class IPropertyTree;
class IResolvedFileCache;
class ITranslatorSet;
class MemoryBuffer;
class StringArray;
struct IOutputMetaData;

/// A logical file as a query has found it, with its parts on this cluster. Any thread may use it.
class IResolvedFile : public IInterface
{
public:
    virtual unsigned numSubFiles() const = 0;
    virtual bool getSubFileName(unsigned num, StringBuffer &out) const = 0; // returns false if there is no such subfile
    virtual unsigned findSubName(const char *name) const = 0;               // returns NotFound if there is none
    virtual unsigned getContents(StringArray &out) const = 0;

    /// Writes what an agent needs to know about a file that the server has resolved.
    virtual void serializePartial(MemoryBuffer &out, unsigned channel, bool isLocal) const = 0;
    // These return new references
    /// `keys` are those of an index that the caller reads. They tell its layout if the catalogue does not know it.
    virtual ITranslatorSet *getTranslators(int projectedFormatCrc, IOutputMetaData *projected, int expectedFormatCrc,
                                           IOutputMetaData *expected, RecordTranslationMode mode,
                                           FileFormatMode fileMode, const char *queryName,
                                           const IKeyArray *keys = nullptr) const = 0;
    virtual IFileIOArray *getIFileIOArray(bool isOpt, unsigned channel) const = 0;
    virtual IKeyArray *getKeyArray(bool isOpt, unsigned channel) const = 0;
    /// The keys of all parts, if this node can read the whole index as quickly as the agents. Otherwise null.
    virtual IKeyArray *getSmallKeyArray() const = 0;
    /// Whether agents have to be asked for its only part, because the copy on this machine is faulty.
    virtual bool isLeftAlone() const = 0;
    /// Returns why runs of this node fail that others can make: a copy is faulty, and agents cannot be asked instead.
    /// Empty if there is no such copy.
    virtual std::string findFault() const = 0;
    virtual IFilePartMap *getFileMap() const = 0; // may return null
    /// If the server reads the parts itself, and they are on this machine, opens them, so that it can read them after
    /// another file has taken the name. Returns false if it cannot, as when that has happened already.
    virtual bool keepOpen() const = 0;
    virtual unsigned getNumParts() const = 0;
    virtual IInMemoryIndexManager *getIndexManager(bool isOpt, unsigned channel, IOutputMetaData *preloadLayout,
                                                   bool preload) const = 0;
    virtual offset_t getFileSize() const = 0;
    virtual const CDateTime &queryTimeStamp() const = 0;
    virtual unsigned queryCheckSum() const = 0;
    virtual hash64_t addHash64(hash64_t hashValue) const = 0; // adds the identity of the file to a query's hash
    virtual const char *queryPhysicalName() const = 0;
    virtual const char *queryFileName() const = 0; // the logical name
    /// Returns the file that has this name in the catalogue or on this machine, in the version that is part of this
    /// file: the file itself or a member of it. New reference, or null.
    [[nodiscard]] virtual const IResolvedFile *findVersion(const char *name) const = 0;
    virtual void setCache(IResolvedFileCache *cache) = 0;
    virtual bool isAliveAndLink() const = 0; // also returns false if it is not current
    virtual bool isCurrent() const = 0;      // whether the name still stands for this file, as far as is known
    /// Leaves the cache if the catalogue or the local disk has another file with this name now, or if the catalogue has
    /// none. Returns true if so; the file cannot be found any more then.
    virtual bool leaveIfReplaced(const CatalogueChanges &changes) = 0;
    virtual const IPropertyTree *queryProperties() const = 0;
    virtual void remove() = 0;
    virtual bool exists() const = 0;
    virtual bool isSuperFile() const = 0;
    virtual bool isKey() const = 0; // whether it is an index
    virtual bool isRestrictedAccess() const = 0;
};

/// Returns the version of a file of the catalogue or of this machine that a run has to read, because other parts of its
/// answer come from it: a new reference. Null: the run has none of its versions yet.
using KnownVersions = std::function<const IResolvedFile *(const char *name)>;
