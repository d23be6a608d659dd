#include "kzn/kznfile/writehandler.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kznfile/filelookup.h"
#include "kzn/kznpilk/pilkhelper.h"
#include "kzn/kznpilk/pilklink.h"
#include "platform/core/onfailure.h"
#include "platform/fileservice/fileservice.h"
#include "platform/io/heldfiles.h"
#include "platform/observe/log.h"
#include "platform/store/catalogue.h"
#include "platform/store/filemark.h"
#include "platform/store/nodegroup.h"
#include "platform/store/publishingturn.h"
#include "platform/threads/lock.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <optional>
#include <set>
#include <string>

namespace {

StringBuffer getDirectoryOf(const char *path)
{
    StringBuffer directory;
    splitFilename(path, &directory, &directory, nullptr, nullptr);
    return directory.isEmpty() ? directory.append('.') : directory;
}

bool makeDirectoryOf(const char *path)
{
    return Owned<IFile>(createFileObject(getDirectoryOf(path).text()))->makeDirectory();
}

void removeFile(IFile &file)
{
    try {
        file.remove();
    } catch (IException *e) {
        Owned<IException> failure(e);
        logException(MCoperatorError, e, "Could not remove %s", file.queryFilename());
    }
}

/// Prints where the file was written, if this process runs a single query. The place depends on the directory in which
/// it was started.
void tellWhoWaits(const char *name, const IFile &file, std::optional<uint64_t> rows)
{
    if (!runOnce)
        return;
    const std::string size = rows ? ": " + std::to_string(*rows) + (*rows == 1 ? " row" : " rows") : "";
    fprintf(stderr, "Wrote %s to %s%s\n", name, std::filesystem::absolute(file.queryFilename()).c_str(), size.c_str());
}

class NewFiles;

class CQuirnWriteHandler final : public CInterfaceOf<IQuirnWriteHandler>
{
public:
    CQuirnWriteHandler(IQuirnPilkHelper *pilkHelper, ILocalOrDistributedFile *taken, const StringArray &clusters,
                       bool overwrite);
    ~CQuirnWriteHandler() override { discard(); }

    IFile *queryFile() const override { return localFile.get(); }
    void finish(bool success, const IQuirnPublishCallback *activity) override;
    void getClusters(StringArray &clusters) const override
    {
        for (unsigned i = 0; i < allClusters.length(); ++i)
            clusters.append(allClusters.item(i));
    }
    void publishWith(INewFiles *others) override;

    IDistributedFile &queryNewFile() const { return *newFile; } // it is finished, but not published
    using Handlers = std::vector<Linked<CQuirnWriteHandler>>;
    static void publishAll(const Handlers &handlers);

private:
    struct Cluster
    {
        Linked<IGroup> nodes;
        StringAttr name;
    };

    void addCluster(const char *name);
    void flushToDisk();
    void moveIntoPlace();
    void copyPhysical();
    void prepare(const IQuirnPublishCallback *activity);
    Owned<IFileDescriptor> createDescriptor() const;
    void keep();
    void discard();

    const Linked<IQuirnPilkHelper> pilkHelper; // may be null
    const Owned<ILocalOrDistributedFile> dFile;
    const bool overwrite;
    const StringBuffer suffix = getUniqueSuffix(); // suffix of all files that are created here
    std::optional<FileMark> mark;                  // mark of the local file
    Owned<IFile> localFile;
    IArrayOf<IFile> files; // the local one and its copies, until they are published
    Cluster localCluster;  // only this node; has no nodes if none of the clusters has this node
    std::vector<Cluster> remoteClusters;
    StringArray allClusters;
    Linked<NewFiles> others; // null if the file is published at once
    Owned<IDistributedFile> newFile;
    std::optional<uint64_t> rows; // unknown if no activity writes the file
};

class NewFiles final : public CInterfaceOf<INewFiles>
{
public:
    IDistributedFile *find(const char *name) const override
    {
        CDfsLogicalFileName logical;
        logical.set(name);
        LockScope block(crit);
        for (const auto &handler : handlers) {
            IDistributedFile &file = handler->queryNewFile();
            if (strcmp(file.queryName(), logical.get()) != 0)
                continue;
            Owned<IFileDescriptor> copy(
                createFileDescriptor(copyPTree(&file.queryProperties()))); // readers change the copy
            return queryDistributedFileDirectory().createFile(copy.get());
        }
        return nullptr;
    }
    void publish() override
    {
        CQuirnWriteHandler::Handlers all;
        {
            LockScope block(crit);
            all.swap(handlers);
        }
        CQuirnWriteHandler::publishAll(all);
    }
    /// Adds a file. It replaces an earlier file that the run has written under the same name.
    void add(CQuirnWriteHandler *added)
    {
        CQuirnWriteHandler::Handlers replaced; // declared before the lock, so that they are released without it
        LockScope block(crit);
        auto isOther = [added](const auto &handler) {
            return strcmp(handler->queryNewFile().queryName(), added->queryNewFile().queryName()) != 0;
        };
        auto end = std::stable_partition(handlers.begin(), handlers.end(), isOther);
        replaced.assign(end, handlers.end());
        handlers.erase(end, handlers.end());
        handlers.emplace_back(added);
    }

private:
    mutable Mutex crit;
    CQuirnWriteHandler::Handlers handlers GUARDED_BY(crit);
};

void CQuirnWriteHandler::publishWith(INewFiles *files) { others.link(static_cast<NewFiles *>(files)); }

CQuirnWriteHandler::CQuirnWriteHandler(IQuirnPilkHelper *pilkHelper, ILocalOrDistributedFile *taken,
                                       const StringArray &clusters, bool overwrite)
    : pilkHelper(pilkHelper), dFile(taken), overwrite(overwrite)
{
    for (unsigned i = 0; i < clusters.length(); ++i)
        addCluster(clusters.item(i));
    if (dFile->queryDistributedFile() && !localCluster.nodes)
        throwUnimplemented("Writing a file only on other nodes");
    StringBuffer path(Owned<IFile>(dFile->getPartFile(0))->queryFilename());
    if (!makeDirectoryOf(path.text()))
        throwErrorf(MSGAUD_operator, errorFile, "Cannot create directory for file %s (%s)", path.text(),
                    strerrordesc_np(errno));
    const StringBuffer directory = getDirectoryOf(path.text());
    clearAbandonedFiles(directory.text());
    mark.emplace(directory.text(), suffix.text(), false);
    localFile.take(createFileObject(path.append(suffix).text()));
    files.append(localFile.getLink());
}

void CQuirnWriteHandler::addCluster(const char *name)
{
    Owned<IGroup> group(queryNamedGroupStore().lookup(name));
    if (!group)
        throwErrorf(MSGAUD_operator, 0, "Unknown cluster %s while writing file %s", name, dFile->queryName());
    const unsigned rank = group->rank();
    bool isTaken = rank != NotFound && localCluster.nodes;
    for (const Cluster &other : remoteClusters)
        isTaken |= rank == NotFound && group->contains(other.nodes->queryEndpoint(0));
    if (isTaken)
        throwErrorf(MSGAUD_operator, 0, "Cluster %s occupies node already specified while writing file %s", name,
                    dFile->queryName());
    if (rank == NotFound)
        remoteClusters.push_back({Linked(group.get()), name});
    else {
        SocketEndpoint me(group->queryEndpoint(rank).address, 0);
        StringBuffer label(name);
        if (group->ordinality() > 1)
            label.appendFormat("[%u]", rank + 1);
        localCluster.nodes.take(createIGroup(1, &me));
        localCluster.name = label.text();
    }
    allClusters.append(name);
}

void CQuirnWriteHandler::discard()
{
    for (IFile *file : files)
        removeFile(*file);
    keep();
}

void CQuirnWriteHandler::keep()
{
    files.clear();
    if (mark)
        mark->settle();
}

// ---- The end of writing ---------------------------------------------------------------------------------------------

void CQuirnWriteHandler::finish(bool success, const IQuirnPublishCallback *activity)
{
    if (!success)
        return discard();
    REQUIRE(files.length());
    if (activity)
        rows = activity->getRowCount();
    flushToDisk();
    if (dFile->isExternal())
        return moveIntoPlace();
    copyPhysical();
    prepare(activity);
    if (Linked<NewFiles> together = std::move(others); together && !newFile->queryProperties().readBool("@persistent"))
        together->add(this);
    else
        publishAll({Linked(this)});
}

/// Writes the file to disk, so that it survives a loss of power: a file that had the name before is then gone.
void CQuirnWriteHandler::flushToDisk()
{
    Owned<IFileIO> written(localFile->open(IFOwrite));
    if (!written)
        throwErrorf(MSGAUD_operator, errorFile, "Cannot publish file %s", localFile->queryFilename());
    written->flush();
    syncDirectoryOf(localFile->queryFilename());
}

/// Gives the file its final name. At any moment, either the old file or the whole new one has it.
void CQuirnWriteHandler::moveIntoPlace()
{
    Owned<IFile> target(dFile->getPartFile(0));
    if (overwrite)
        localFile->moveTo(target->queryFilename());
    else if (target->exists())
        throwErrorf(MSGAUD_user, errorFileInCatalogue, "File %s already exists", dFile->queryName());
    else { // this fails if another file has taken the name a moment ago
        createHardLink(target->queryFilename(), localFile->queryFilename());
        removeFile(*localFile);
    }
    noteWrittenFile(target->queryFilename());
    tellWhoWaits(dFile->queryName(), *target, rows);
    keep();
}

void CQuirnWriteHandler::copyPhysical()
{
    for (const Cluster &cluster : remoteClusters) {
        RemoteFilename place;
        StringBuffer path;
        dFile->getPartFilename(place, 0).setEndpoint(cluster.nodes->queryEndpoint(0));
        place.getRemotePath(path).append(suffix);
        makeDirectoryOf(path.text());
        IFile *copy = createFileObject(path.text());
        files.append(copy);
        copyFile(copy, localFile.get());
    }
}

Owned<IFileDescriptor> CQuirnWriteHandler::createDescriptor() const
{
    StringBuffer directory, mask, time;
    dFile->getDirectoryAndMask(directory, mask);
    Owned<IFileDescriptor> descriptor(createFileDescriptor());
    descriptor->setLogicalName(dFile->queryName());
    descriptor->setPartCount(1);
    descriptor->setDirectory(directory.text());
    descriptor->setMask(mask.append(suffix).text());

    IPropertyTree &part = descriptor->queryPartAt(0)->queryProperties();
    const auto size = int64_t(localFile->size());
    descriptor->queryProperties().writeInt64("@size", size);
    part.writeInt64("@size", size);
    CDateTime modified;
    if (localFile->getModified(modified)) {
        modified.dropFraction();
        part.setAttribute("@modified", modified.getText(time).text());
    }
    const ClusterPartDiskMapSpec map;
    if (localCluster.nodes)
        descriptor->addCluster(localCluster.nodes.get(), map, localCluster.name.get());
    for (const Cluster &cluster : remoteClusters)
        descriptor->addCluster(cluster.nodes.get(), map, cluster.name.get());
    return descriptor;
}

void CQuirnWriteHandler::prepare(const IQuirnPublishCallback *activity)
{
    if (!pilkHelper || !(pilkHelper->connected() || queryPilkLink().awaitReturn())) {
        keep(); // the rows may still be wanted
        throwErrorf(MSGAUD_operator, errorFile,
                    "File %s is not published: no connection to the cluster store. Its rows are in %s",
                    dFile->queryName(), localFile->queryFilename());
    }
    Owned<IFileDescriptor> descriptor = createDescriptor();
    if (activity)
        activity->setFileProperties(descriptor.get());
    IUserDescriptor *user = activity ? activity->queryUserDescriptor() : pilkHelper->queryUserDescriptor();
    newFile.take(queryDistributedFileDirectory().createFile(descriptor.get()));
    newFile->prepare(dFile->queryName(), user);
}

/// Returns whether the name stands for exactly these parts.
static bool isPublished(IDistributedFile &file)
{
    CDfsLogicalFileName name;
    name.set(file.queryName());
    Owned<IDistributedFile> found(queryDistributedFileDirectory().lookup(name, AccessMode::readSequential, true));
    const char *mask = found ? found->queryProperties().queryText("@partmask") : nullptr;
    return mask && !strcmp(mask, file.queryProperties().queryText("@partmask"));
}

/// Waits for other processes that publish. What they have published meanwhile may be made from newer input.
static void publishInTurn(const std::vector<Publication> &files)
{
    static Mutex lock; // threads of the run may write files at the same time
    static std::set<std::string> own;
    LockScope block(lock);
    const PublishingTurn turn;
    for (const Publication &file : files)
        if (const char *name = file.file->queryName(); !own.count(name) && isPublishedMeanwhile(name))
            throwErrorf(MSGAUD_user, errorFileInCatalogue,
                        "File %s was not replaced, because another process has published it meanwhile, perhaps from "
                        "newer input. Start this program again",
                        name);
    publishTogether(files);
    for (const Publication &file : files)
        own.insert(file.file->queryName());
}

/// Publishes the files. If the connection to the store is lost, and nobody would repeat the run, it tries again. The
/// store may have the files already; then they are published again.
static void publishWhenPossible(std::vector<Publication> &files)
{
    const SessionId session = querySessionManager().queryOwnSession();
    try {
        // The clients of a node would wait, too, and so might whoever has the turn, for a result that many runs share.
        const bool takesTurn = runOnce && !files.front().file->queryProperties().readBool("@persistent");
        return takesTurn ? publishInTurn(files) : publishTogether(files);
    } catch (IPilkClient_Exception *e) {
        Owned<IException> failure(e);
        queryPilkLink().noteUnanswered(session);
        if (!runOnce || queryPilkLink().isConnected() || !queryPilkLink().awaitReturn())
            throw failure.detach();
    }
    for (Publication &file : files)
        file.overwrite = file.overwrite || isPublished(*file.file);
    publishWhenPossible(files);
}

void CQuirnWriteHandler::publishAll(const Handlers &handlers)
{
    if (handlers.empty())
        return;
    std::vector<Publication> files;
    for (const auto &handler : handlers) {
        handler->mark->offer();
        files.push_back({handler->newFile.get(), handler->overwrite});
    }
    bool areRefused = false; // otherwise the store may have the files, whatever has failed
    const OnFailure keepAll([&] {
        for (const auto &handler : handlers)
            if (!areRefused)
                handler->keep();
    });
    try {
        publishWhenPossible(files);
    } catch (IException *e) {
        areRefused = e->errorCode() == errorFileInCatalogue;
        throw;
    }
    for (const auto &handler : handlers)
        handler->keep();
    for (const auto &handler : handlers) {
        forgetResolvedFile(handler->dFile->queryName());
        tellWhoWaits(handler->dFile->queryName(), *handler->localFile, handler->rows);
    }
}

} // namespace

void checkReplaces(const char *name, bool overwrite, bool extend)
{
    if (extend)
        throwUnimplemented("Appending to a file");
    if (!overwrite)
        throwErrorf(MSGAUD_user, errorFileExists, "Cannot write %s, file already exists (missing OVERWRITE attribute?)",
                    name);
}

IQuirnWriteHandler *createQuirnWriteHandler(IQuirnPilkHelper *pilkHelper, ILocalOrDistributedFile *dFile,
                                            const StringArray &clusters, bool overwrite)
{
    return new CQuirnWriteHandler(pilkHelper, dFile, clusters, overwrite);
}

INewFiles *createNewFiles() { return new NewFiles; }
