// Logical files with all that the catalogue says of them. Their parts cannot be opened yet, and every use says so.
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/createresolvedfile.h"
#include "kzn/kznfile/resolvedfilecache.h"
#include "kzn/kznpilk/packagewatcher.h"
#include "kzn/kznpilk/pilkhelper.h"
#include "kzn/kznstate/filelookup.h"
#include "platform/core/clock.h"
#include "platform/core/containers.h"
#include "platform/observe/log.h"
#include "platform/runtime/conversions.h"
#include "platform/store/catalogue.h"
#include "platform/store/nodegroup.h"
#include "platform/threads/lock.h"
#include "platform/tree/xml.h"

#include <atomic>
#include <cstring>
#include <vector>

namespace {

[[noreturn]] void refuseParts(const IResolvedFile &file)
{
    throwErrorf(MSGAUD_operator, errorUnimplemented, "Unimplemented: opening the parts of logical file %s",
                file.queryFileName());
}

class CResolvedFile final : public CInterface, public IResolvedFileCreator, public ISafeSDSSubscription
{
public:
    COUNT_THROUGH(CInterface)
    CResolvedFile(const char *lfn, const char *physicalName, bool isSuper)
        : lfn(lfn), physicalName(physicalName), isSuper(isSuper)
    {
    }
    CResolvedFile(const char *lfn, IDistributedFile *dFile, IQuirnPilkHelper *pilkHelper, bool isDynamic, bool cacheIt);
    void beforeDispose() override;

    void addSubFile(const char *localFileName) override;
    void addSubFile(const IResolvedFile *sub) override;
    void addSubFile(IFileDescriptor *sub, IFileDescriptor *remoteSub) override { addFile(lfn.get(), sub, remoteSub); }

    unsigned numSubFiles() const override { return unsigned(subFiles.size()); }
    bool getSubFileName(unsigned num, StringBuffer &out) const override
    {
        if (num >= subFiles.size())
            return false;
        out.append(subFiles[num].name.get());
        return true;
    }
    unsigned findSubName(const char *name) const override
    {
        for (unsigned i = 0; i < subFiles.size(); ++i)
            if (equalNoCase(subFiles[i].name.get(), name))
                return i;
        return NotFound;
    }
    unsigned getContents(StringArray &out) const override
    {
        for (const SubFile &sub : subFiles)
            out.append(sub.name.get());
        return numSubFiles();
    }

    void serializePartial(MemoryBuffer &, unsigned, bool) const override { refuse(); }
    ITranslatorSet *getTranslators(int, IOutputMetaData *, int, IOutputMetaData *, RecordTranslationMode,
                                   FileFormatMode, const char *) const override
    {
        refuse();
    }
    IFileIOArray *getIFileIOArray(bool, unsigned) const override { refuse(); }
    IKeyArray *getKeyArray(bool, unsigned) const override { refuse(); }
    IFilePartMap *getFileMap() const override { refuse(); }
    IInMemoryIndexManager *getIndexManager(bool, unsigned, IOutputMetaData *, bool) const override { refuse(); }

    unsigned getNumParts() const override
    {
        unsigned most = 0;
        for (const SubFile &sub : subFiles)
            most = std::max(most, sub.descriptor->countParts());
        return most;
    }
    offset_t getFileSize() const override { return fileSize; }
    const CDateTime &queryTimeStamp() const override { return fileTimeStamp; }
    unsigned queryCheckSum() const override { return fileCheckSum; }
    hash64_t addHash64(hash64_t hashValue) const override;
    const char *queryPhysicalName() const override { return physicalName.get(); }
    const char *queryFileName() const override { return lfn.get(); }
    const IPropertyTree *queryProperties() const override { return properties.get(); }
    bool isSuperFile() const override { return isSuper; }
    bool isKey() const override { return isIndex; }
    bool isRestrictedAccess() const override { return dFile && dFile->isRestrictedAccess(); }
    bool exists() const override
    {
        return dFile || isSuper ||
               (!physicalName.isEmpty() && Owned<IFile>(createFileObject(physicalName.get()))->exists());
    }
    void remove() override;

    bool isAliveAndLink() const override { return !isOutdated && CInterface::isAliveAndLink(); }
    void setCache(IResolvedFileCache *cache) override;

    ISafeSDSSubscription *linkIfAlive() override { return CInterface::isAliveAndLink() ? this : nullptr; }
    void notify(SubscriptionId, const char *, int, unsigned, const void *) override;

private:
    struct SubFile
    {
        StringAttr name;
        Linked<IFileDescriptor> descriptor;
        Linked<IFileDescriptor> remote; // where it was copied from; may be null
    };

    void addFile(const char *name, IFileDescriptor *descriptor, IFileDescriptor *remote);
    void addStoreFile(const char *name, IDistributedFile &file, bool cacheIt, bool isPrivilegedUser);
    bool isAsInCatalogue() const;
    void noteChanged();
    void leaveCache();
    [[noreturn]] void refuse() const { refuseParts(*this); }

    const StringAttr lfn, physicalName;
    bool isSuper;
    bool isIndex = false;
    Linked<IDistributedFile> dFile; // null outside the catalogue, and for a superfile that learns of changes
    std::vector<SubFile> subFiles;
    IArrayOf<const IResolvedFile> subResolved; // those that were added whole
    Linked<IPropertyTree> properties;
    CDateTime fileTimeStamp;
    unsigned fileCheckSum = 0;
    offset_t fileSize = 0;
    Linked<IQuirnPilkHelper> pilkHelper;
    Owned<IPilkPackageWatcher> notifier;
    std::atomic<bool> isOutdated{false}; // a change may come before the file has entered its cache

    CriticalSection lock;
    Linked<IResolvedFileCache> cached; // the one that finds this file
};

CResolvedFile::CResolvedFile(const char *_lfn, IDistributedFile *_dFile, IQuirnPilkHelper *_pilkHelper, bool isDynamic,
                             bool cacheIt)
    : lfn(_lfn), isSuper(_dFile->queryAsSuperFile() != nullptr), dFile(_dFile), pilkHelper(_pilkHelper)
{
    if (doTrace(traceQuirnFiles))
        DBGLOG("Quirn server adding information for file %s", _lfn);
    dFile->getTime(fileTimeStamp);
    dFile->getChecksum(fileCheckSum);
    isIndex = equalNoCase(dFile->queryProperties().queryAttribute("@kind"), "key");
    IDistributedSuperFile *super = dFile->queryAsSuperFile();
    if (!super) {
        properties.link(&dFile->queryProperties());
        addStoreFile(dFile->queryName(), *dFile, cacheIt, true);
        return;
    }
    for (unsigned i = 0; i < super->numSubFiles(true); ++i) {
        Owned<IDistributedFile> sub(super->getSubFile(i, true));
        addStoreFile(sub->queryName(), *sub, cacheIt, true);
    }
    properties.take(copyPTree(&dFile->queryProperties()));
    if (isDynamic || lockSuperFiles)
        return;
    notifier.take(pilkHelper->getSuperFileSubscription(lfn.get(), this));
    if (notifier && !isAsInCatalogue()) // it changed before it was watched
        noteChanged();
    dFile.clear();
}

bool CResolvedFile::isAsInCatalogue() const
{
    Owned<IDistributedFile> present(pilkHelper->resolveLFN(lfn.get(), false, AccessMode::readRandom, true));
    StringBuffer now, before;
    return present && !strcmp(toXML(&present->queryProperties(), now).text(), toXML(properties.get(), before).text());
}

void CResolvedFile::addStoreFile(const char *name, IDistributedFile &file, bool cacheIt, bool isPrivilegedUser)
{
    Owned<IFileDescriptor> descriptor(file.getDescriptor());
    Owned<IFileDescriptor> remote(pilkHelper->checkClonedFromRemote(name, descriptor.get(), cacheIt, isPrivilegedUser));
    addFile(name, descriptor.get(), remote.get());
}

void CResolvedFile::addFile(const char *name, IFileDescriptor *descriptor, IFileDescriptor *remote)
{
    if (const char *kind = descriptor->queryKind()) {
        bool isKeyFile = !strcmp(kind, "key");
        REQUIRE_AS(subFiles.empty() || isKeyFile == isIndex, "thisFileType==fileType");
        isIndex = isKeyFile;
    }
    offset_t offset = 0;
    for (unsigned i = 0; i < descriptor->countParts(); ++i) {
        IPropertyTree &part = descriptor->queryPartAt(i)->queryProperties();
        part.writeInt64("@offset", int64_t(offset));
        offset += offset_t(part.readInt64("@size"));
    }
    fileSize += offset;
    subFiles.push_back({name, Linked(descriptor), Linked(remote)});
}

hash64_t CResolvedFile::addHash64(hash64_t hashValue) const
{
    hashValue = fileTimeStamp.hash64(hashValue);
    if (fileCheckSum)
        hashValue = rtlHash64Data(sizeof(fileCheckSum), &fileCheckSum, hashValue);
    if (isSuper) { // one that lost a member may have the time that it had before
        for (const SubFile &sub : subFiles)
            hashValue = rtlHash64VStr(sub.name.get(), hashValue);
        for (const IResolvedFile *sub : subResolved)
            hashValue = sub->addHash64(hashValue);
    }
    return hashValue;
}

void CResolvedFile::addSubFile(const char *localFileName)
{
    Owned<IFile> file(createFileObject(localFileName));
    REQUIRE(file->exists());
    Owned<IFileDescriptor> descriptor(createFileDescriptor());
    Owned<IPropertyTree> part(createPTree("Part"));
    part->writeInt64("@size", int64_t(file->size()));
    part->writeBool("@local", true);
    descriptor->setPartCount(1);
    descriptor->placePart(0, queryMyNode(), localFileName, part.detach());
    addSubFile(descriptor.get(), nullptr);
}

void CResolvedFile::addSubFile(const IResolvedFile *sub)
{
    auto &other = dynamic_cast<const CResolvedFile &>(*sub);
    REQUIRE_AS(subFiles.empty() || other.isIndex == isIndex, "sub->fileType==fileType");
    isIndex = other.isIndex;
    subResolved.append(linked(sub));
    for (const SubFile &file : other.subFiles)
        addFile(file.name.get(), file.descriptor.get(), file.remote.get());
}

void CResolvedFile::remove()
{
    if (isSuper)
        throwUnimplemented("Removing a superfile");
    if (dFile) {
        constexpr unsigned noLimit = 0;
        dFile->removeFromCatalogue(noLimit, nullptr);
    } else if (!physicalName.isEmpty()) {
        try {
            Owned<IFile>(createFileObject(physicalName.get()))->remove();
        } catch (IException *e) {
            Owned<IException> failure(e);
            logOperatorError(-1, "Error removing file %s (%s)", lfn.get(), physicalName.get());
        }
    }
}

void CResolvedFile::setCache(IResolvedFileCache *cache)
{
    REQUIRE(!cache || !cached);
    leaveCache();
    LockScope block(lock);
    cached.link(cache);
}

void CResolvedFile::leaveCache()
{
    Linked<IResolvedFileCache> from;
    {
        LockScope block(lock);
        std::swap(from, cached);
    }
    if (!from)
        return;
    if (doTrace(traceQuirnFiles, traceMax))
        DBGLOG("setCache removing from prior cache %s", lfn.get());
    from->removeCache(this);
}

void CResolvedFile::notify(SubscriptionId, const char *, int, unsigned, const void *)
{
    if (doTrace(traceQuirnFiles))
        DBGLOG("Superfile %s change detected", lfn.get());
    noteChanged();
}

void CResolvedFile::noteChanged()
{
    isOutdated = true;
    leaveCache();
    noteResolvedFileChanged();
}

void CResolvedFile::beforeDispose()
{
    if (notifier)
        pilkHelper->releaseSubscription(notifier.detach());
    leaveCache();
}

} // namespace

IResolvedFile *createResolvedFile(const char *lfn, IDistributedFile *dFile, IQuirnPilkHelper *pilkHelper,
                                  bool isDynamic, bool cacheIt)
{
    return new CResolvedFile(lfn, dFile, pilkHelper, isDynamic, cacheIt);
}

IResolvedFileCreator *createResolvedFile(const char *lfn, const char *physical, bool isSuperFile)
{
    return new CResolvedFile(lfn, physical, isSuperFile);
}

void openFileParts(const IResolvedFile &file, unsigned) { refuseParts(file); }
