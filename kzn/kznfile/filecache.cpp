#include "kzn/kznfile/filecache.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/passing.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/filecopier.h"
#include "kzn/kznfile/handlecloser.h"
#include "kzn/kznfile/partlocations.h"
#include "kzn/kznfile/savedcache.h"
#include "platform/core/errorof.h"
#include "platform/core/process.h"
#include "platform/index/keycache.h"
#include "platform/observe/hint.h"
#include "platform/observe/repeated.h"
#include "platform/rowmem/rowmem.h"
#include "platform/store/filedesc.h"
#include "platform/store/filemark.h"
#include "platform/tree/config.h"
#include "platform/udp/topology.h"

#include <cstring>
#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <string>

PartVersion getVersion(IPartDescriptor &part)
{
    PartVersion version;
    const IPropertyTree &properties = part.queryProperties();
    int64_t size = properties.readInt64("@compressedSize", properties.readInt64("@size", -1));
    if (size >= 0 && !properties.readBool("@local")) // the size of a local file is not published, but was looked up
        version.size = offset_t(size);
    if (checkFileDate)
        version.modified.setText(properties.queryAttribute("@modified"));
    const IFileDescriptor &file = part.queryFile();
    const char *kind = file.queryKind();
    version.isCompressed = file.isCompressed();
    version.isKey = kind && !strcmp(kind, "key");
    part.getCrc(version.crc);
    return version;
}

namespace {

/// Finds the parts and lists them. Parts have references to the cache, but the cache has none to them.
class CQuirnFileCache final : public CInterfaceOf<IQuirnFileCache>
{
public:
    CQuirnFileCache();

    ILazyFileIO *lookupFile(const char *lfn, QuirnFileType fileType, IPartDescriptor &part, unsigned numParts,
                            unsigned channel, const StringArray &remoteLocations, bool startFileCopy) override;
    ILazyFileIO *lookupLocalFile(const char *filename) override
    {
        LockScope block(live.crit);
        return live.files.getAlive(filename);
    }

    void start() override;
    void stop();
    void loadSavedOsCacheInfo() override { loadSavedCacheInfo(*this); }
    void startCacheReporter() override { reporter.startReporting(); }
    bool testFaultyCopies() override;
    void removeOldCopies() override;

    void closeExpired(bool remote) override { closer.schedule(remote ? RemoteFiles : LocalFiles); }
    unsigned numFilesToCopy() const override { return copier.length(); }
    void forEachFileError(const std::function<void(const char *, const char *)> &visit) const override;
    void flushUnusedDirectories(const char *baseDirectory, const char *directory, StringBuffer &info) override;
    void reportOsCache(StringBuffer &out, unsigned channel) const override
    {
        pages.format(pages.getPages(), channel, out);
    }
    void clearOsCache() override { pages.clear(); }
    void warmOsCache(const char *cacheInfo) override { replayCacheInfo(cacheInfo, *this); }

    void noteRead(unsigned fileIdx, offset_t pos, offset_t length) override { pages.noteRead(fileIdx, pos, length); }
    void removeCache(const ILazyFileIO *file) override;
    void noteFaulty(ILazyFileIO *file) override
    {
        LockScope block(live.faultyLock);
        live.faulty.emplace_back(linked(static_cast<CQuirnLazyFileIO *>(file)));
    }

private:
    /// The part that a lookup wants.
    struct Wanted
    {
        const char *lfn;
        QuirnFileType fileType;
        IPartDescriptor &part;
        const StringArray &remoteLocations;
        StringBuffer localName;
        PartVersion version;
    };

    Owned<CQuirnLazyFileIO> replaceFile(const Wanted &wanted, Owned<CQuirnLazyFileIO> loaded);
    Owned<CQuirnLazyFileIO> createFile(const Wanted &wanted) const;
    [[noreturn]] void throwOtherVersion(const Wanted &wanted, const PartVersion &present);
    void noteFileError(const char *lfn, QuirnFileType fileType);

    // Its lock is held while a part is looked up, so that each part is created only once.
    LiveFiles live;
    std::map<std::string, const char *> fileErrorList; // guarded by the same lock
    std::set<std::string> copyDirectories;             // directories that may have copies; guarded by the same lock
    PageRecord pages;
    FileCopier copier;
    HandleCloser closer{live};
    CacheReporter reporter{pages};
};

// ---- Where a part can be read ---------------------------------------------------------------------------------------

bool isHere(const char *location, const char *localName)
{
    RemoteFilename place;
    StringBuffer path;
    place.set(location);
    return place.isLocal() && !strcmp(place.getLocalPath(path).text(), localName);
}

/// Returns where this node keeps its copy of the part. For a file that is only on this machine, this is its own path.
StringBuffer &getLocalName(IPartDescriptor &part, unsigned numParts, unsigned replicationLevel, StringBuffer &out)
{
    if (part.queryProperties().readBool("@local")) {
        REQUIRE(numParts == 1 && part.queryNumber() == 0);
        return part.getLocalPath(out, 0);
    }
    // If the file has fewer copies than the replication level, use the place of the last copy.
    return part.getLocalPath(out, std::min(replicationLevel, part.countCopies() - 1));
}

/// Tests places one after another, and adds those that can be used.
class SourceFinder
{
public:
    SourceFinder(CQuirnLazyFileIO &file) : file(file) {}

    /// Adds nodes of this cluster, including nodes that have no copy yet, because they may get one later. Returns true
    /// if a node has a copy now.
    bool addPeers(const StringArray &locations)
    {
        bool isFound = false;
        for (unsigned i = 0; i < locations.length(); ++i) {
            const char *location = locations.item(i);
            Owned<IFile> source(createFileObject(location));
            const std::optional<QuirnFileStatus> status = test(*source);
            if (status == FileIsValid || status == FileNotFound) {
                if (miscDebugTraceLevel > 5)
                    DBGLOG("adding %speer location %s", status == FileIsValid ? "" : "missing ", location);
                file.addSource(source.detach());
            } else if (miscDebugTraceLevel > 10)
                DBGLOG("Checked peer quirn location %s, status=%d", location, status ? int(*status) : -1);
            isFound |= status == FileIsValid;
            file.setRemote(true);
        }
        return isFound;
    }
    bool addRemotes(const StringArray &locations)
    {
        bool isFound = false;
        for (unsigned i = 0; i < locations.length(); ++i) {
            const char *location = locations.item(i);
            if (isHere(location, file.queryFilename()))
                continue;
            if (doTrace(traceQuirnFiles))
                DBGLOG("checking remote location %s", location);
            Owned<IFile> source(createFileObject(location));
            const std::optional<QuirnFileStatus> status = test(*source);
            if (status != FileIsValid) {
                if (miscDebugTraceLevel > 10)
                    DBGLOG("Checked remote file location %s, status=%d", location, status ? int(*status) : -1);
                continue;
            }
            if (miscDebugTraceLevel > 5)
                DBGLOG("adding remote location %s", location);
            file.addSource(source.detach());
            RemoteFilename name;
            name.set(location);
            if (!name.isLocal())
                file.setRemote(true);
            isFound = true;
        }
        return isFound;
    }

    /// Returns nothing if the place cannot be asked, and notes why.
    std::optional<QuirnFileStatus> test(IFile &candidate)
    {
        return ask([&] { return fileUpToDate(candidate, file.queryVersion()); });
    }
    template <class Question> std::optional<QuirnFileStatus> ask(const Question &question)
    {
        try {
            return question();
        } catch (IException *e) {
            logException(MCoperatorError, e, "While looking for a file part");
            failure.take(e);
            return {};
        }
    }
    /// Throws that no place has the part. Only if all could be asked, and nobody has ever seen it, does it not exist.
    [[noreturn]] void throwNotFound(const IPropertyTree &part) const
    {
        StringBuffer text("Could not open file ");
        text.append(file.queryFilename());
        const bool wasSeen = part.queryAttribute("@size") || part.queryAttribute("@modified");
        if (!failure && !wasSeen)
            throw static_cast<IPartNotFound *>(new ErrorOf<IPartNotFound>(MSGAUD_operator, errorFileOpen, text.text()));
        const int code = failure ? failure->errorCode() : errorFileOpen;
        if (code != errorFileOpen && code != EIO && mayPass(*failure)) // it says nothing about the file
            throw failure.getLink();
        if (failure)
            failure->errorMessage(text.append(": "));
        throwError(MSGAUD_operator, errorFileOpen, text.text());
    }

private:
    CQuirnLazyFileIO &file;
    Owned<IException> failure; // why a place could not be asked
};

void logLocations(const char *what, const StringArray &locations)
{
    std::string text(what);
    for (unsigned i = 0; i < locations.length(); ++i)
        text.append(1, ' ').append(locations.item(i));
    if (!isDueAgain(text.c_str()))
        return;
    DBGLOG("%s at any of the following %u locations:", what, locations.length());
    for (unsigned i = 0; i < locations.length(); ++i)
        DBGLOG("%u: %s", i + 1, locations.item(i));
}

/// Throws that this machine has another version of a part. Other machines may have the right one.
[[noreturn]] void throwOtherCopy(int code, const StringBuffer &text)
{
    throw static_cast<IPassingFailure *>(new ErrorOf<IPassingFailure>(MSGAUD_operator, code, text.text()));
}

[[noreturn]] void throwOutdated(const char *localName)
{
    StringBuffer text("Local file ");
    throwOtherCopy(errorFile, text.append(localName).append(" does not match DFS information"));
}

// ---- Life -----------------------------------------------------------------------------------------------------------

/// Returns the limit of the container, or 0 if there is none, as on most machines and in most containers.
uint64_t getContainerMemory()
{
    return getHint<uint64_t>(0, [] {
        StringBuffer text;
        const bool isLimited = readWholeFile("/sys/fs/cgroup/memory.max", text) && strcmp(text.text(), "max\n") != 0;
        return isLimited && text.length() ? parseSize(text.text()) : 0;
    });
}

/// Returns how many bytes of page cache this process can rely on.
uint64_t getPageCacheSize()
{
    constexpr uint64_t unknown = 512 << 20;
    const uint64_t limit = getContainerMemory(), rows = quirnmem::getTotalMemoryLimit();
    return !limit ? unknown : limit > rows ? limit - rows : 0;
}

uint64_t getTrackSize()
{
    if (allFilesDynamic)
        return 0;
    Owned<IPropertyTree> config(getComponentConfig());
    if (!config->exists("@cacheTrackSize"))
        return getPageCacheSize();
    int64_t size = config->readInt64("@cacheTrackSize");
    return size == -1 ? 0 : uint64_t(size);
}

CQuirnFileCache::CQuirnFileCache() : pages(getTrackSize()) {}

void CQuirnFileCache::start()
{
    copier.start();
    closer.start();
}

void CQuirnFileCache::stop()
{
    reporter.stop();
    copier.stop();
    closer.stop();
    live.releaseFaulty([](auto &) { return true; });
}

static std::string getDirectoryOf(const char *path)
{
    StringBuffer directory;
    splitFilename(path, &directory, &directory, nullptr, nullptr);
    return directory.isEmpty() ? "." : directory.text();
}

// ---- Looking up -----------------------------------------------------------------------------------------------------

ILazyFileIO *CQuirnFileCache::lookupFile(const char *lfn, QuirnFileType fileType, IPartDescriptor &part,
                                         unsigned numParts, unsigned channel, const StringArray &remoteLocations,
                                         bool startFileCopy)
{
    const unsigned replicationLevel =
        Owned<const ITopologyServer>(getTopology())->getChannelInfo(channel).myReplicationLevel;
    Wanted wanted{lfn, fileType, part, remoteLocations, {}, getVersion(part)};
    getLocalName(part, numParts, replicationLevel, wanted.localName);

    Owned<CQuirnLazyFileIO> file;
    try {
        bool copiesNow;
        {
            LockScope block(live.crit);
            Owned<CQuirnLazyFileIO> loaded(live.files.getAlive(wanted.localName.text()));
            if (loaded && wanted.version.isMetBy(loaded->queryVersion()) && !loaded->isReplaced())
                return loaded.detach();
            file = loaded ? replaceFile(wanted, Linked(loaded.get())) : createFile(wanted);
            if (file.get() == loaded.get())
                return file.detach();
            if (findUniqueSuffix(wanted.localName.text()))
                copyDirectories.insert(getDirectoryOf(wanted.localName.text()));
            file->setCache(this, pages.addFile(wanted.localName.text(), channel));
            live.files.setValue(wanted.localName.text(), file.get());

            const bool copies = startFileCopy && file->isRemote() && copyResources;
            const bool isTopLevelKey = fileType == QUIRN_KEY && part.queryNumber() + 1 == numParts;
            copiesNow = copies && (numParts <= 1 || isTopLevelKey || !useRemoteResources);
            if (copies && !copiesNow)
                copier.enqueue(file.get(), replicationLevel);
            // A file of the catalogue is deleted when another one takes its name. Only readers that have it open can go
            // on reading it.
            const bool mayWait = lazyOpen && (file->isRemote() || !findUniqueSuffix(wanted.localName.text()));
            if (!copiesNow && !mayWait)
                file->checkOpen();
        }
        if (copiesNow)
            copier.copy(*file, "Copy");
    } catch (IException *e) {
        if (e->errorCode() == errorFileOpen)
            noteFileError(lfn, fileType);
        throw;
    }
    return file.detach();
}

/// Returns a part for the file that has the name now. If that fails, but `loaded` is the version that is wanted, it
/// returns `loaded`: its file is still open. If nothing tells the version, nobody knows whether it is.
Owned<CQuirnLazyFileIO> CQuirnFileCache::replaceFile(const Wanted &wanted, Owned<CQuirnLazyFileIO> loaded)
{
    try {
        Owned<CQuirnLazyFileIO> file = createFile(wanted);
        releaseAgentDynamicFileCache(); // caches keep the old part longer than necessary
        if (wanted.fileType == QUIRN_KEY)
            clearKeyStoreCacheEntry(wanted.localName.text());
        return file;
    } catch (IException *e) {
        Owned<IException> failure(e);
        const bool isVersionKnown = !wanted.version.modified.isNull() || findUniqueSuffix(wanted.localName.text());
        if (loaded->isDamaged() || !isVersionKnown)
            throw failure.detach();
        if (!wanted.version.isMetBy(loaded->queryVersion()))
            throwOtherVersion(wanted, loaded->queryVersion());
        logException(MCoperatorError, e, "Still using the old version of %s", wanted.localName.text());
    }
    return loaded;
}

void CQuirnFileCache::throwOtherVersion(const Wanted &wanted, const PartVersion &present)
{
    noteFileError(wanted.lfn, wanted.fileType);
    StringBuffer text, wantedTime, presentTime;
    text.appendFormat("Different version of %s already loaded: sizes = %lld %lld  Date = %s  %s", wanted.lfn,
                      (long long)wanted.version.size, (long long)present.size,
                      wanted.version.modified.getText(wantedTime).text(), present.modified.getText(presentTime).text());
    throwOtherCopy(errorVersion, text);
}

/// Returns whether agents can answer without this machine's copy. They have the parts to which a top-level key leads.
static bool isReplaceable(IPartDescriptor &part, QuirnFileType fileType)
{
    const unsigned number = part.queryNumber(), numParts = part.queryFile().countParts();
    if (part.queryProperties().readBool("@local"))
        return false;
    if (fileType == QUIRN_KEY && numParts > 1 && number + 1 == numParts)
        return true;
    const unsigned channel = number % numChannels + 1;
    const bool isMine = Owned<const ITopologyServer>(getTopology())->getChannelInfo(channel).mySubChannel != NotFound;
    return !localAgent && getNumAgents(channel) > unsigned(isMine);
}

Owned<CQuirnLazyFileIO> CQuirnFileCache::createFile(const Wanted &wanted) const
{
    const char *name = wanted.localName.text();
    if (traceRemoteFiles)
        DBGLOG("openFile adding file %s (localLocation %s)", wanted.lfn, name);
    Owned<IFile> local(createFileObject(name));
    Owned<CQuirnLazyFileIO> file(new CQuirnLazyFileIO(local.get(), wanted.version));
    file->setReplaceable(isReplaceable(wanted.part, wanted.fileType));
    SourceFinder finder(*file);
    FileStamp stamp;
    const auto lookHere = [&] {
        stamp = getFileStamp(name);
        return fileUpToDate(*local, wanted.version);
    };
    const QuirnFileStatus status = finder.ask(lookHere).value_or(FileNotFound);
    if (status == FileIsValid) {
        file->setStamp(stamp);
        file->addSource(local.detach());
        return file;
    }
    if (status != FileNotFound && !ignoreOrphans)
        throwOutdated(name);

    StringArray peers;
    appendRemoteLocations(wanted.part, peers, name, quirnName.text(), true);
    if (finder.addPeers(peers) || ((copyResources || useRemoteResources) && finder.addRemotes(wanted.remoteLocations)))
        return file;
    if (status != FileNotFound)
        throwOutdated(name);
    if (traceLevel) {
        logLocations("Failed to open file", peers);
        logLocations("Or", wanted.remoteLocations);
    }
    finder.throwNotFound(wanted.part.queryProperties());
}

bool CQuirnFileCache::testFaultyCopies()
{
    return live.releaseFaulty([](CQuirnLazyFileIO &file) { return file.isRestored() || file.testAgain(); });
}

void CQuirnFileCache::removeOldCopies()
{
    std::set<std::string> directories;
    if (copyResources) {
        LockScope block(live.crit);
        directories = copyDirectories;
    }
    for (const std::string &directory : directories)
        try {
            clearOldCopies(directory.c_str());
        } catch (IException *e) { // the next reload tries again
            Owned<IException> failure(e);
            logException(MCoperatorError, e, "While removing old copies from %s", directory.c_str());
        }
}

void CQuirnFileCache::removeCache(const ILazyFileIO *file)
{
    auto lazyFile = static_cast<const CQuirnLazyFileIO *>(file);
    copier.forget(lazyFile);
    LockScope block(live.crit);
    live.files.removeIfValue(file->queryFilename(), lazyFile);
}

// ---- For operators --------------------------------------------------------------------------------------------------

void CQuirnFileCache::noteFileError(const char *lfn, QuirnFileType fileType)
{
    LockScope block(live.crit);
    if (fileType == QUIRN_KEY || fileType == QUIRN_FILE)
        fileErrorList.emplace(lfn, fileType == QUIRN_KEY ? "Key" : "File");
}

void CQuirnFileCache::forEachFileError(const std::function<void(const char *, const char *)> &visit) const
{
    std::map<std::string, const char *> errors;
    {
        LockScope block(live.crit);
        errors = fileErrorList;
    }
    for (auto &[name, type] : errors)
        visit(name.c_str(), type);
    LockScope block(live.faultyLock);
    for (const Owned<CQuirnLazyFileIO> &file : live.faulty)
        visit(file->queryFilename(), file->queryVersion().isKey ? "Key" : "File");
}

void CQuirnFileCache::flushUnusedDirectories(const char *baseDirectory, const char *directory, StringBuffer &info)
{
    Owned<IFile> file(createFileObject(directory));
    if (!file->isDirectory() || std::filesystem::is_symlink(directory)) // the target of a link belongs to somebody else
        return;
    StringArray entries;
    file->getEntries(entries);
    for (unsigned i = 0; i < entries.length(); ++i)
        flushUnusedDirectories(baseDirectory, entries.item(i), info);
    if (equalNoCase(directory, baseDirectory) || !file->remove())
        return;
    encodeXML(directory, info.append("<Directory>")).append("</Directory>\n");
    DBGLOG("Deleted directory %s", directory);
}

Singleton<CQuirnFileCache> fileCache;

} // namespace

uint64_t getSmallIndexSize()
{
    constexpr unsigned shares = 256;
    static const uint64_t memory = [] {
        const uint64_t machine = queryMachineMemory(), container = getContainerMemory();
        return container ? std::min(machine, container) : machine;
    }();
    return memory / shares;
}

IQuirnFileCache *queryFileCache()
{
    return fileCache.query([] { return new CQuirnFileCache; });
}

void stopFileCache()
{
    if (Owned<CQuirnFileCache> cache{fileCache.detach()}) // parts that are in use keep the cache alive for a while
        cache->stop();
}
