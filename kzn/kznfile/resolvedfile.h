#pragma once

#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/core/types.h"
#include "platform/runtime/fileformat.h"
#include "platform/runtime/translationmode.h"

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

/// A logical file as a query found it: its parts on this cluster. Any thread.
class IResolvedFile : public IInterface
{
public:
    virtual unsigned numSubFiles() const = 0;
    virtual bool getSubFileName(unsigned num, StringBuffer &out) const = 0; // false when out of range
    virtual unsigned findSubName(const char *name) const = 0;               // NotFound when none
    virtual unsigned getContents(StringArray &out) const = 0;

    /// What an agent needs of a file that the server resolved.
    virtual void serializePartial(MemoryBuffer &out, unsigned channel, bool isLocal) const = 0;
    // New references
    virtual ITranslatorSet *getTranslators(int projectedFormatCrc, IOutputMetaData *projected, int expectedFormatCrc,
                                           IOutputMetaData *expected, RecordTranslationMode mode,
                                           FileFormatMode fileMode, const char *queryName) const = 0;
    virtual IFileIOArray *getIFileIOArray(bool isOpt, unsigned channel) const = 0;
    virtual IKeyArray *getKeyArray(bool isOpt, unsigned channel) const = 0;
    virtual IFilePartMap *getFileMap() const = 0; // or null
    virtual unsigned getNumParts() const = 0;
    virtual IInMemoryIndexManager *getIndexManager(bool isOpt, unsigned channel, IOutputMetaData *preloadLayout,
                                                   bool preload) const = 0;
    virtual offset_t getFileSize() const = 0;
    virtual const CDateTime &queryTimeStamp() const = 0;
    virtual unsigned queryCheckSum() const = 0;
    virtual hash64_t addHash64(hash64_t hashValue) const = 0; // chains the file's identity into a query's hash
    virtual const char *queryPhysicalName() const = 0;
    virtual const char *queryFileName() const = 0; // the logical name
    virtual void setCache(IResolvedFileCache *cache) = 0;
    virtual bool isAliveAndLink() const = 0; // false also when it is not current
    virtual bool isCurrent() const = 0;      // as far as is known, the name still stands for this file
    /// True when the catalogue, or the local disk, has another file of that name by now, or the catalogue none. Then
    /// nobody finds this one any more.
    virtual bool leaveIfReplaced(const CatalogueChanges &changes) = 0;
    virtual const IPropertyTree *queryProperties() const = 0;
    virtual void remove() = 0;
    virtual bool exists() const = 0;
    virtual bool isSuperFile() const = 0;
    virtual bool isKey() const = 0; // an index
    virtual bool isRestrictedAccess() const = 0;
};
