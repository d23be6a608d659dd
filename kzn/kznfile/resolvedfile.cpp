// Logical files with everything that the catalogue says about them, and with their open parts for each channel.
#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/createresolvedfile.h"
#include "kzn/kznfile/filecache.h"
#include "kzn/kznfile/fileioarray.h"
#include "kzn/kznfile/filelookup.h"
#include "kzn/kznfile/filepartmap.h"
#include "kzn/kznfile/filequestion.h"
#include "kzn/kznfile/filesondisk.h"
#include "kzn/kznfile/indexmanager.h"
#include "kzn/kznfile/openedparts.h"
#include "kzn/kznfile/partopener.h"
#include "kzn/kznfile/resolvedfilecache.h"
#include "kzn/kznfile/translatorset.h"
#include "kzn/kznpilk/cataloguechanges.h"
#include "kzn/kznpilk/packagewatcher.h"
#include "kzn/kznpilk/pilkhelper.h"
#include "platform/core/buffer.h"
#include "platform/core/caught.h"
#include "platform/core/clock.h"
#include "platform/core/containers.h"
#include "platform/index/keyindex.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/log.h"
#include "platform/runtime/conversions.h"
#include "platform/store/catalogue.h"
#include "platform/store/nodegroup.h"
#include "platform/threads/lock.h"
#include "platform/tree/xml.h"
#include "platform/udp/topology.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace {

/// Keeps what was created for each channel, so that it is created only once.
template <class T> class PerChannel
{
public:
    struct Entry
    {
        unsigned channel;
        bool isComplete; // if not set, missing parts of an optional file were left out
        Linked<T> made;
    };

    /// Returns what was created for the channel, or null. If the file is not optional, entries with missing parts are
    /// not used.
    T *get(unsigned channel, bool isOpt, auto matches) const
    {
        for (const Entry &entry : entries)
            if (entry.channel == channel && (isOpt || entry.isComplete) && matches(*entry.made))
                return entry.made.getLink();
        return nullptr;
    }
    T *get(unsigned channel, bool isOpt) const
    {
        return get(channel, isOpt, [](const T &) { return true; });
    }
    T *add(unsigned channel, bool isComplete, Owned<T> made)
    {
        std::erase_if(entries, [&](const Entry &entry) { return entry.channel == channel && !entry.isComplete; });
        entries.push_back({channel, isComplete, Linked(made.get())});
        return made.detach();
    }

private:
    std::vector<Entry> entries;
};

/// The rows of a channel, loaded with one layout. A channel has several only if queries guess the file's layout
/// differently.
struct LoadedChannel : CInterface
{
    LoadedChannel(IOutputMetaData *layout, IInMemoryIndexManager *taken) : layout(layout), manager(taken) {}
    const Linked<IOutputMetaData> layout;
    const Owned<IInMemoryIndexManager> manager;
};

/// Counts how often the file with a name was replaced by one that looks the same. The numbers change when the node is
/// reloaded.
class LookalikeCounts
{
public:
    void add(const char *name)
    {
        LockScope block(lock);
        ++counts[name];
    }
    unsigned get(const char *name) const
    {
        LockScope block(lock);
        auto found = counts.find(name);
        return found == counts.end() ? 0 : found->second;
    }

private:
    mutable Mutex lock;
    std::map<std::string, unsigned> counts GUARDED_BY(lock);
};
// Never destroyed, because files are released until the process ends.
LookalikeCounts &lookalikes = *new LookalikeCounts;

class CResolvedFile final : public CFindable, public IResolvedFileCreator, public ISafeSDSSubscription
{
public:
    COUNT_THROUGH(CFindable)
    CResolvedFile(const char *lfn, const char *physicalName, bool isSuper)
        : lfn(lfn), physicalName(physicalName), isSuper(isSuper)
    {
    }
    CResolvedFile(const char *lfn, IDistributedFile *dFile, IQuirnPilkHelper *pilkHelper, bool cacheIt);
    CResolvedFile(const char *lfn, FileAnswer &&known);
    const IResolvedFile *findVersion(const char *name) const override;
    void beforeDispose() override;

    void addSubFile(const char *localFileName) override;
    void addSubFile(const IResolvedFile *sub) override;
    void addSubFile(IFileDescriptor *sub, IFileDescriptor *remoteSub) override
    {
        addFile(lfn.get(), sub, remoteSub);
        if (!properties)
            properties.link(&sub->queryProperties());
    }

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

    void serializePartial(MemoryBuffer &out, unsigned channel, bool isLocal) const override;
    ITranslatorSet *getTranslators(int projectedFormatCrc, IOutputMetaData *projected, int expectedFormatCrc,
                                   IOutputMetaData *expected, RecordTranslationMode mode, FileFormatMode fileMode,
                                   const char *queryName, const IKeyArray *keys) const override;
    IFileIOArray *getIFileIOArray(bool isOpt, unsigned channel) const override;
    IKeyArray *getKeyArray(bool isOpt, unsigned channel) const override;
    IKeyArray *getSmallKeyArray() const override;
    bool isLeftAlone() const override { return faultyCopiesFound && openedParts.areLeftAlone(); }
    std::string findFault() const override { return faultyCopiesFound ? openedParts.findFault() : ""; }
    IFilePartMap *getFileMap() const override;
    bool keepOpen() const override;
    IInMemoryIndexManager *getIndexManager(bool isOpt, unsigned channel, IOutputMetaData *preloadLayout,
                                           bool preload) const override;

    unsigned getNumParts() const override
    {
        unsigned most = 0;
        for (const SubFile &sub : subFiles)
            most = std::max(most, sub.countParts());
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
    bool isRestrictedAccess() const override { return isRestricted; }
    bool exists() const override
    {
        return dFile || isSuper ||
               (!physicalName.isEmpty() && Owned<IFile>(createFileObject(physicalName.get()))->exists());
    }
    void remove() override;

    bool isAliveAndLink() const override { return isCurrent() && CFindable::isAliveAndLink(); }
    bool isCurrent() const override;
    bool leaveIfReplaced(const CatalogueChanges &changes) override;
    void setCache(IResolvedFileCache *cache) override;

    ISafeSDSSubscription *linkIfAlive() override { return CFindable::isAliveAndLink() ? this : nullptr; }
    void notify(SubscriptionId, const char *, int, unsigned, const void *) override;
    void followMembers(); // of a superfile

private:
    void addFile(const char *name, IFileDescriptor *descriptor, IFileDescriptor *remote);
    void addStoreFile(const char *name, IDistributedFile &file, bool cacheIt);
    bool hasOwnParts() const;
    bool isListAsInCatalogue() const; // compares the members of a superfile
    bool areMembersAsInCatalogue(const CatalogueChanges &changes) const;
    bool hasGainedSmallKeys() const;
    void noteChanged();
    void leaveCache();

    const StringAttr lfn, physicalName;
    bool isSuper;
    bool isIndex = false;
    bool isRestricted = false;
    bool isHere = false; // outside the catalogue, on this machine
    // Null outside the catalogue, and for a superfile that is notified of changes.
    Linked<IDistributedFile> dFile;
    std::vector<SubFile> subFiles;
    FilesOnDisk localFiles;
    mutable OpenedParts openedParts;
    IArrayOf<const IResolvedFile> subResolved; // files that were added as a whole
    Linked<IPropertyTree> properties;          // outside the catalogue, these are the properties of the first subfile
    CDateTime fileTimeStamp;
    unsigned fileCheckSum = 0;
    offset_t fileSize = 0;
    Linked<IQuirnPilkHelper> pilkHelper;
    Owned<IPilkPackageWatcher> notifier;
    std::atomic<bool> isOutdated{false}; // a change may come before the file has entered its cache

    mutable CriticalSection lock;
    Linked<IResolvedFileCache> cached GUARDED_BY(lock); // the cache in which this file can be found
    mutable PerChannel<IFileIOArray> fileArrays GUARDED_BY(lock);
    mutable PerChannel<IKeyArray> keyArrays GUARDED_BY(lock);
    mutable std::optional<Linked<IKeyArray>> smallKeys GUARDED_BY(lock); // null if the index is large or not here
    mutable bool lacksSmallKeys GUARDED_BY(lock) = false;                // but may have them later
    mutable PerChannel<LoadedChannel> indexManagers GUARDED_BY(lock);
    mutable Owned<IFilePartMap> fileMap GUARDED_BY(lock);
};

CResolvedFile::CResolvedFile(const char *name, IDistributedFile *file, IQuirnPilkHelper *pilk, bool cacheIt)
    : lfn(name), isSuper(file->queryAsSuperFile() != nullptr), dFile(file), pilkHelper(pilk)
{
    if (doTrace(traceQuirnFiles))
        DBGLOG("Quirn server adding information for file %s", name);
    isRestricted = dFile->isRestrictedAccess();
    dFile->getTime(fileTimeStamp);
    dFile->getChecksum(fileCheckSum);
    isIndex = equalNoCase(dFile->queryProperties().queryAttribute("@kind"), "key");
    IDistributedSuperFile *super = dFile->queryAsSuperFile();
    if (!super) {
        properties.link(&dFile->queryProperties());
        addStoreFile(dFile->queryName(), *dFile, cacheIt);
        return;
    }
    for (unsigned i = 0; i < super->numSubFiles(true); ++i) {
        Owned<IDistributedFile> sub(super->getSubFile(i, true));
        addStoreFile(sub->queryName(), *sub, cacheIt);
    }
    properties.take(copyPTree(&dFile->queryProperties()));
}

const IResolvedFile *CResolvedFile::findVersion(const char *name) const
{
    for (const IResolvedFile *sub : subResolved)
        if (const IResolvedFile *found = sub->findVersion(name))
            return found;
    if (!pilkHelper && !isHere) // a package map has made the file, and in other packages the name means another one
        return nullptr;
    if (isSameFileName(lfn.get(), name))
        return linked(this);
    for (const SubFile &sub : subFiles)
        if (isSameFileName(sub.name.get(), name)) {
            const Owned<IDistributedFile> file(queryDistributedFileDirectory().createFile(sub.descriptor.get()));
            return new CResolvedFile(sub.name.get(), file.get(), pilkHelper.get(), false);
        }
    return nullptr;
}

void CResolvedFile::followMembers()
{
    notifier.take(pilkHelper->getSuperFileSubscription(lfn.get(), this));
    if (notifier && !isListAsInCatalogue()) // it changed before it was watched
        noteChanged();
    dFile.clear();
}

/// Also returns false if that cannot be found out: the file is then looked up again. But while the store does not
/// answer, this returns true, because the next session reports a change.
bool CResolvedFile::isListAsInCatalogue() const
{
    try {
        Owned<IDistributedFile> present(pilkHelper->resolveLFN(lfn.get(), false, AccessMode::readRandom, true));
        StringBuffer now, before;
        return present &&
               !strcmp(toXML(&present->queryProperties(), now).text(), toXML(properties.get(), before).text());
    } catch (...) { // the constructor must not fail any more, because the store has this file as a subscriber
        const Owned<IException> failure(takeCaught());
        return failure->errorCode() == errorPilk;
    }
}

bool CResolvedFile::areMembersAsInCatalogue(const CatalogueChanges &changes) const
{
    auto isSame = [](const IPropertyTree &left, const IPropertyTree &right) {
        for (const char *place : {"@directory", "@partmask", "@modified", "@size"}) {
            const char *before = left.queryAttribute(place), *now = right.queryAttribute(place);
            if (strcmp(before ? before : "", now ? now : "") != 0)
                return false;
        }
        return true;
    };
    if (!pilkHelper)
        return true;
    for (const SubFile &sub : subFiles) {
        if (!changes.mayConcern(sub.name.get()))
            continue;
        Owned<IDistributedFile> present;
        try {
            present.take(pilkHelper->resolveLFN(sub.name.get(), false, AccessMode::none, true));
        } catch (IException *e) {
            Owned<IException> failure(e);
            if (e->errorCode() == errorPilk) // in the next session, all files are looked at
                continue;
            logException(e, "While looking whether %s was replaced", sub.name.get());
            return false; // the next look may only be at later changes
        }
        if (!present || !isSame(sub.descriptor->queryProperties(), present->queryProperties()))
            return false;
    }
    return true;
}

void CResolvedFile::addStoreFile(const char *name, IDistributedFile &file, bool cacheIt)
{
    Owned<IFileDescriptor> descriptor(file.getDescriptor());
    Owned<IFileDescriptor> remote(pilkHelper->checkClonedFromRemote(name, descriptor.get(), cacheIt, true));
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
        if (part.readInt64("@offset", -1) != int64_t(offset)) // other files may read the same description now
            part.writeInt64("@offset", int64_t(offset));
        offset += offset_t(part.readInt64("@size"));
    }
    fileSize += offset;
    localFiles.add(*descriptor);
    subFiles.push_back(shareLayout(describeSubFile(name, descriptor, remote), subFiles));
}

hash64_t CResolvedFile::addHash64(hash64_t hashValue) const
{
    hashValue = fileTimeStamp.hash64(hashValue);
    const bool isOwnMatter = localAgent || !Owned<const ITopologyServer>(getTopology())->isShared();
    // Other nodes know the query by its hash, and their disks differ. So the local files count only if no other node is
    // involved.
    if (isOwnMatter && fileTimeStamp.isNull()) {
        hashValue = localFiles.addHash64(hashValue);
        if (const unsigned count = lookalikes.get(lfn.get()))
            hashValue = rtlHash64Data(sizeof(count), &count, hashValue);
    }
    if (fileCheckSum)
        hashValue = rtlHash64Data(sizeof(fileCheckSum), &fileCheckSum, hashValue);
    if (isSuper) { // a superfile that has lost a member may have the same time as before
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
    if (isIndexFile(file.get()))
        descriptor->queryProperties().setAttribute("@kind", "key");
    Owned<IPropertyTree> part(createPTree("Part"));
    part->writeInt64("@size", int64_t(file->size()));
    part->writeBool("@local", true);
    descriptor->setPartCount(1);
    descriptor->placePart(0, queryMyNode(), localFileName, part.detach());
    addSubFile(descriptor.get(), nullptr);
    isHere = true;
}

void CResolvedFile::addSubFile(const IResolvedFile *sub)
{
    auto &other = dynamic_cast<const CResolvedFile &>(*sub);
    REQUIRE_AS(subFiles.empty() || other.isIndex == isIndex, "sub->fileType==fileType");
    isIndex = other.isIndex;
    subResolved.append(linked(sub));
    if (!properties)
        properties = other.properties;
    fileSize += other.fileSize;
    for (const SubFile &file : other.subFiles)
        subFiles.push_back(shareLayout(file, subFiles));
}

// ---- Its parts ------------------------------------------------------------------------------------------------------

IFileIOArray *CResolvedFile::getIFileIOArray(bool isOpt, unsigned channel) const
{
    LockScope block(lock);
    if (IFileIOArray *made = fileArrays.get(channel, isOpt))
        return made;
    PartOpener opener(subFiles, channel, isOpt, bool(cached));
    Owned<IFileIOArray> files(opener.createFileArray());
    openedParts.add(opener.takeParts(), channel);
    return fileArrays.add(channel, opener.foundAll(), std::move(files));
}

IKeyArray *CResolvedFile::getKeyArray(bool isOpt, unsigned channel) const
{
    LockScope block(lock);
    if (IKeyArray *made = keyArrays.get(channel, isOpt))
        return made;
    PartOpener opener(subFiles, channel, isOpt, bool(cached));
    Owned<IKeyArray> keys(opener.createKeyArray(lfn.get()));
    openedParts.add(opener.takeParts(), channel);
    return keyArrays.add(channel, opener.foundAll(), std::move(keys));
}

IKeyArray *CResolvedFile::getSmallKeyArray() const
{
    LockScope block(lock);
    if (smallKeys)
        return smallKeys->getLink();
    PartOpener opener(subFiles, 0, true, false);
    Owned<IKeyArray> keys;
    try {
        lacksSmallKeys = !opener.areSmallAndHere();
        if (!lacksSmallKeys)
            keys.take(opener.createSmallKeyArray());
    } catch (...) { // for example, there is no memory
        lacksSmallKeys = true;
        logCaught("While opening a small index, which agents read instead");
    }
    openedParts.add(opener.takeParts(), 0);
    return smallKeys.emplace(keys.get()).getLink();
}

/// Returns whether the parts of a small index can be opened here now, though they could not before.
bool CResolvedFile::hasGainedSmallKeys() const
{
    LockScope block(lock);
    try {
        return lacksSmallKeys && openedParts.areSound() && PartOpener(subFiles, 0, true, false).areSmallAndHere();
    } catch (IException *e) { // the disk still fails
        e->Release();
        return false;
    }
}

IInMemoryIndexManager *CResolvedFile::getIndexManager(bool isOpt, unsigned channel, IOutputMetaData *preloadLayout,
                                                      bool preload) const
{
    Owned<LoadedChannel> found;
    Owned<IFileIOArray> files;
    {
        LockScope block(lock);
        files.take(getIFileIOArray(isOpt, channel));
        found.take(indexManagers.get(channel, isOpt, [preloadLayout](const LoadedChannel &made) {
            return made.layout->isGrouped() == preloadLayout->isGrouped() &&
                   !strcmp(rtlLayoutText(made.layout.get()), rtlLayoutText(preloadLayout));
        }));
        if (!found) {
            found.take(new LoadedChannel(
                preloadLayout, createInMemoryIndexManager(preloadLayout->queryRecordAccessor(true), isOpt, lfn.get())));
            found->manager->load(files.get(), false);
            const bool isComplete = bool(Owned<IFileIOArray>(fileArrays.get(channel, false)));
            found.take(indexManagers.add(channel, isComplete, std::move(found)));
        }
    }
    if (preload) // may take a while
        found->manager->load(files.get(), true);
    return found->manager.getLink();
}

IFilePartMap *CResolvedFile::getFileMap() const
{
    LockScope block(lock);
    if (fileMap)
        return fileMap.getLink();
    if (subFiles.size() > 1)
        throwError(0, "Quirn does not support FETCH or KEYED JOIN to superkey with multiple parts");
    if (subFiles.empty() || !subFiles[0].descriptor)
        return nullptr;
    fileMap.take(createFilePartMap(lfn.get(), *subFiles[0].descriptor));
    return fileMap.getLink();
}

/// Returns whether the server reads the parts itself, and has them on this machine, or had them a moment ago.
bool CResolvedFile::hasOwnParts() const
{
    const bool isReadHere = !subFiles.empty() && std::all_of(subFiles.begin(), subFiles.end(), [this](const auto &sub) {
        return sub.countParts() == 1 || (isIndex && sub.countParts());
    });
    if (!isReadHere || localFiles.any())
        return isReadHere;
    return std::all_of(subFiles.begin(), subFiles.end(), [](const SubFile &sub) {
        RemoteFilename place;
        return sub.descriptor->queryPartAt(sub.countParts() - 1)->locateCopy(0, place).isLocal();
    });
}

bool CResolvedFile::keepOpen() const
{
    if (!hasOwnParts())
        return true;
    try {
        openFileParts(*this, 0);
        return true;
    } catch (IException *e) { // the reader gets the same failure, if it lasts
        e->Release();
        return false;
    }
}

static FileFormatMode getFileMode(const IFileDescriptor &file)
{
    if (equalNoCase(file.queryKind(), "key"))
        return FileFormatMode::index;
    const std::string_view format = file.queryFormat() ? file.queryFormat() : "";
    return format == "csv"                       ? FileFormatMode::csv
           : format == "xml" || format == "json" ? FileFormatMode::xml
                                                 : FileFormatMode::flat;
}

/// Returns the layout that the index itself tells, as when a package map names it by its folder. Returns null if there
/// is no part to read here.
static Linked<IOutputMetaData> readLayout(const IKeyArray &keys, unsigned subFile)
{
    Linked<IOutputMetaData> found;
    for (unsigned part = 0; part < keys.length(); ++part) {
        const IKeyIndexSet *files = keys.querySet(part);
        const IKeyIndex *key = files ? files->queryKey(subFile) : nullptr;
        if (!key)
            continue;
        try {
            const Owned<IPropertyTree> metadata(key->getMetadata());
            const char *layout = metadata->queryText("_record_OXT");
            found.take(layout ? createRecordMeta(layout) : nullptr);
            break;
        } catch (IException *e) {
            Owned<IException> failure(e);
            if (!key->isLeftAlone()) // otherwise nothing is read here until the file was restored and looked up again
                throw failure.detach();
        }
    }
    return found;
}

ITranslatorSet *CResolvedFile::getTranslators(int projectedFormatCrc, IOutputMetaData *projected, int expectedFormatCrc,
                                              IOutputMetaData *expected, RecordTranslationMode mode,
                                              FileFormatMode fileMode, const char *queryName,
                                              const IKeyArray *keys) const
{
    std::vector<StoredRows> stored;
    std::vector<Linked<IOutputMetaData>> layouts; // as long as `stored` refers to them
    for (unsigned i = 0; i < subFiles.size(); ++i) {
        const SubFile &sub = subFiles[i];
        layouts.push_back(sub.layout || !keys ? sub.layout : readLayout(*keys, i));
        IOutputMetaData *layout = layouts.back().get();
        stored.push_back({sub.name.get(), bool(sub.descriptor),
                          sub.descriptor ? getFileMode(*sub.descriptor) : FileFormatMode::flat,
                          layout && !sub.layout ? int(rtlFormatCrc(layout)) : sub.formatCrc, layout});
    }
    return createTranslatorSet(stored,
                               {projectedFormatCrc, projected, expectedFormatCrc, expected, mode, fileMode, queryName});
}

// ---- For agents -----------------------------------------------------------------------------------------------------

void CResolvedFile::serializePartial(MemoryBuffer &out, unsigned channel, bool isLocal) const
{
    if (doTrace(traceQuirnFiles, traceDetailed))
        DBGLOG("Serializing file information for dynamic file %s, channel %d, local %d", lfn.get(), int(channel),
               isLocal);
    FileAnswer{isIndex, isSuper, fileTimeStamp, fileCheckSum, fileSize, subFiles, properties}.write(out, channel,
                                                                                                    isLocal);
}

CResolvedFile::CResolvedFile(const char *lfn, FileAnswer &&known)
    : lfn(lfn), isSuper(known.isSuper), isIndex(known.isIndex), subFiles(std::move(known.subFiles)),
      properties(std::move(known.properties)), fileTimeStamp(known.timeStamp), fileCheckSum(known.checkSum),
      fileSize(known.size)
{
}

// ---- Its life -------------------------------------------------------------------------------------------------------

void CResolvedFile::remove()
{
    if (isSuper)
        throwUnimplemented("Removing a superfile");
    if (dFile) {
        constexpr unsigned noLimit = 0;
        dFile->removeFromCatalogue(noLimit);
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
    if (!cache)
        return leaveCache();
    LockScope block(lock);
    REQUIRE(!cached);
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

bool CResolvedFile::leaveIfReplaced(const CatalogueChanges &changes)
{
    if (areMembersAsInCatalogue(changes) && !localFiles.areReplaced() && !openedParts.areRestored() &&
        !hasGainedSmallKeys())
        return false;
    DBGLOG("File %s was replaced or removed", lfn.get());
    if (localFiles.lookUnchanged())
        lookalikes.add(lfn.get());
    isOutdated = true;
    leaveCache();
    return true;
}

/// A superfile is not current any more if one of its members was replaced.
bool CResolvedFile::isCurrent() const
{
    return !isOutdated && std::all_of(subResolved.begin(), subResolved.end(), [](const IResolvedFile *sub) {
        return static_cast<const CResolvedFile *>(sub)->isCurrent();
    });
}

void CResolvedFile::noteChanged()
{
    isOutdated = true;
    leaveCache();
    noteResolvedFileChanged();
}

void CResolvedFile::beforeDispose() { leaveCache(); }

} // namespace

IResolvedFile *createResolvedFile(const char *lfn, IDistributedFile *dFile, IQuirnPilkHelper *pilkHelper,
                                  bool isDynamic, bool cacheIt)
{
    Owned<CResolvedFile> made(new CResolvedFile(lfn, dFile, pilkHelper, cacheIt));
    if (made->isSuperFile() && !isDynamic && !lockSuperFiles)
        made->followMembers();
    return made.detach();
}

IResolvedFileCreator *createResolvedFile(const char *lfn, const char *physical, bool isSuperFile)
{
    return new CResolvedFile(lfn, physical, isSuperFile);
}

IResolvedFile *createResolvedFile(const char *lfn, MemoryBuffer &information)
{
    FileAnswer known;
    known.read(information, lfn);
    return new CResolvedFile(lfn, std::move(known));
}

void openFileParts(const IResolvedFile &file, unsigned channel)
{
    if (file.isKey())
        Owned<IKeyArray>(file.getKeyArray(false, channel));
    else
        Owned<IFileIOArray>(file.getIFileIOArray(false, channel));
}
