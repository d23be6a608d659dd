#include "kzn/kznpilk/storefiles.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kznpilk/statecache.h"
#include "platform/observe/log.h"
#include "platform/store/catalogue.h"
#include "platform/store/nodegroup.h"
#include "platform/store/storeplace.h"

#include <string>

// An answer is kept as the description of a file, or as a superfile's list of members, which are kept, too.

static void keep(const char *logicalName, IPropertyTree *taken)
{
    setStateCacheEntry(StateSection::MissingFiles, logicalName, taken ? nullptr : createPTree("Missing"));
    setStateCacheEntry(StateSection::Files, logicalName, taken);
}

static void keepDescriptor(const char *logicalName, const IFileDescriptor &file)
{
    // Keeps a copy, because users of the file add to its properties.
    keep(logicalName, copyPTree(Owned<IPropertyTree>(file.getTree()).get()));
}

void keepAnswer(const char *logicalName, IDistributedFile *file)
{
    IDistributedSuperFile *super = file ? file->queryAsSuperFile() : nullptr;
    if (!file)
        return keep(logicalName, nullptr);
    if (!super)
        return keepDescriptor(logicalName, *Owned<IFileDescriptor>(file->getDescriptor()));
    Owned<IPropertyTree> list(copyPTree(&file->queryProperties()));
    while (list->remove("SubFile")) {
    }
    for (unsigned i = 0; i < super->numSubFiles(true); ++i) {
        Owned<IDistributedFile> member(super->getSubFile(i, true));
        keepAnswer(member->queryName(), member.get());
        list->addChild("SubFile", createPTree("SubFile"))->setAttribute("@name", member->queryName());
    }
    keep(logicalName, list.detach());
}

static bool isRestrictedFile(const IPropertyTree &properties)
{
    return properties.queryChildNamed("restricted") && properties.readBool("restricted", true);
}

void throwCannotLookUp(const char *logicalName)
{
    StringBuffer reason;
    const bool isKnown = !getStoreFailure(reason).isEmpty();
    throwErrorf(MSGAUD_operator, errorPilk, "The file %s cannot be looked up, because the cluster store %s%s",
                logicalName, isKnown ? "cannot be reached: " : "does not answer", reason.text());
}

IDistributedFile *findKeptAnswer(const char *logicalName, bool isPrivilegedUser)
{
    Owned<IPropertyTree> kept(oneShotQuirn ? nullptr : getStateCacheEntry(StateSection::Files, logicalName));
    if (!kept) {
        if (oneShotQuirn || !Owned<IPropertyTree>(getStateCacheEntry(StateSection::MissingFiles, logicalName)))
            throwCannotLookUp(logicalName);
        return nullptr;
    }
    if (!isPrivilegedUser && isRestrictedFile(*kept))
        throwAccessDenied(logicalName);
    IDistributedFileDirectory &files = queryDistributedFileDirectory();
    if (!kept->queryChildNamed("SubFile"))
        return files.createFile(Owned<IFileDescriptor>(createFileDescriptor(copyPTree(kept.get()))).get());
    IArrayOf<IDistributedFile> members;
    for (const IPropertyTree &member : eachMatch(*kept, "SubFile"))
        if (IDistributedFile *file = findKeptAnswer(member.queryAttribute("@name"), true))
            members.append(file);
    return members.length() ? files.createSuperFile(copyPTree(kept.get()), members) : nullptr;
}

namespace {

bool isSet(const char *text) { return text && *text; }

class CloneSource
{
public:
    CloneSource(IQuirnPilkHelper &pilk, const char *lfn, IFileDescriptor &copy, bool cacheIt, bool isPrivilegedUser)
        : pilk(pilk), lfn(lfn), copy(copy), properties(copy.queryProperties()), cacheIt(cacheIt),
          isPrivilegedUser(isPrivilegedUser)
    {
    }

    IFileDescriptor *findInRemoteStorage(const char *storage);
    IFileDescriptor *findInOtherStore(const char *store);

private:
    std::string sourceName(const char *kind, const char *from) const
    {
        std::string name = kind + std::string("::") + from;
        if (const char *prefix = properties.queryAttribute("@cloneFromPrefix"); isSet(prefix))
            name.append("::").append(prefix);
        return name.append("::").append(lfn);
    }
    static IFileDescriptor *descriptorOf(const Owned<IDistributedFile> &file)
    {
        return file ? file->getDescriptor() : nullptr;
    }
    IFileDescriptor *lookup(const std::string &name)
    {
        return descriptorOf(
            Owned<IDistributedFile>(pilk.resolveLFN(name.c_str(), cacheIt, AccessMode::readRandom, isPrivilegedUser)));
    }
    IFileDescriptor *rebuild(const char *store) const;
    void addCluster(IFileDescriptor &source, const char *store, const IPropertyTree &group) const;
    StringBuffer &findBaseDirectory(StringBuffer &out) const;

    IQuirnPilkHelper &pilk;
    const char *lfn;
    IFileDescriptor &copy;
    const IPropertyTree &properties; // of the copy
    const bool cacheIt, isPrivilegedUser;
};

IFileDescriptor *CloneSource::findInRemoteStorage(const char *storage)
{
    std::string name = sourceName("remote", storage);
    if (const char *cluster = properties.queryAttribute("@cloneRemoteCluster"); isSet(cluster))
        name.append("@").append(cluster);
    if (traceLevel > 1)
        DBGLOG("checkClonedFromRemoteStorage: Resolving %s from remote storage", lfn);
    Owned<IFileDescriptor> source(lookup(name));
    if (!source || source->countParts() == copy.countParts())
        return source.detach();
    logMessage(MCdebug, errorVersion, "File local metadata (%s numParts %u) vs cloneRemote(%s numParts %u) mismatch",
               lfn, copy.countParts(), storage, source->countParts());
    return nullptr;
}

IFileDescriptor *CloneSource::findInOtherStore(const char *store)
{
    std::string name = sourceName("foreign", store);
    if (!pilk.connected())
        return descriptorOf(Owned<IDistributedFile>(pilk.resolveCachedLFN(name.c_str(), isPrivilegedUser)));

    Owned<IFileDescriptor> source;
    if (const IPropertyTree *whole = properties.queryChildNamed("cloneFromFDesc")) {
        source.take(createFileDescriptor(copyPTree(whole)));
    } else if (properties.queryChildNamed("cloneFromGroup") && isSet(properties.queryAttribute("@cloneFromDir"))) {
        source.take(rebuild(store));
    } else {
        if (doTrace(traceQuirnFiles))
            DBGLOG("checkClonedFromForeignPilk: Resolving %s in legacy mode", lfn);
        source.take(lookup(name));
        if (!source || source->countParts() == copy.countParts())
            return source.detach();
        logMessage(MCdebug, errorVersion, "File %s cloneFrom(%s) mismatch", lfn, store);
        return nullptr;
    }
    if (source && cacheIt)
        keepDescriptor(name.c_str(), *source);
    return source.detach();
}

/// Makes a descriptor of the source. It has the same parts as the copy, on the groups that the copy remembers. Returns
/// null if the place of a part is not known.
IFileDescriptor *CloneSource::rebuild(const char *store) const
{
    try {
        CDfsLogicalFileName name;
        if (!name.setChecked(lfn))
            throwErrorf(errorNone, "Logical name %s invalid", lfn);
        Owned<IPropertyTree> tree(copyPTree(&properties));
        for (const char *place : {"@group", "Cluster", "Part", "cloneFromGroup"}) // these describe the copy
            while (tree->remove(place)) {
            }
        Owned<IFileDescriptor> source(createFileDescriptor(tree.detach()));
        source->setLogicalName(name.get());
        StringBuffer mask;
        source->setMask(name.getPartMask(mask, copy.countParts()).text());
        source->setPartCount(copy.countParts());
        source->setDirectory(properties.queryAttribute("@cloneFromDir"));
        for (unsigned i = 0; i < copy.countParts(); ++i)
            for (const char *kept : {"@size", "@modified"})
                if (const char *value = copy.queryPartAt(i)->queryProperties().queryAttribute(kept))
                    source->queryPartAt(i)->queryProperties().setAttribute(kept, value);
        for (const IPropertyTree &group : eachMatch(properties, "cloneFromGroup"))
            addCluster(*source, store, group);
        return source.detach();
    } catch (IException *e) {
        Owned<IException> failure(e);
        if (doTrace(traceQuirnFiles))
            logException(e, "While looking for the source of %s", lfn);
        return nullptr;
    }
}

void CloneSource::addCluster(IFileDescriptor &source, const char *store, const IPropertyTree &group) const
{
    constexpr unsigned remoteTimeoutMs = 2000;
    const char *groupName = group.queryAttribute("@groupName");
    std::string name = std::string("foreign::") + store + "::" + (groupName ? groupName : "");
    StringBuffer directory;
    Owned<IGroup> nodes(queryNamedGroupStore().lookup(name.c_str(), &directory, remoteTimeoutMs));
    if (!nodes)
        throwErrorf(errorNone, "Unknown cluster %s", name.c_str());
    ClusterPartDiskMapSpec map(group);
    if (map.baseDir.isEmpty())
        map.baseDir.set(directory.isEmpty() ? findBaseDirectory(directory).text() : directory.text());
    source.addCluster(nodes.get(), map);
}

/// Returns "@cloneFromDir" without the part at its end that comes from the file's name.
StringBuffer &CloneSource::findBaseDirectory(StringBuffer &out) const
{
    const char *directory = properties.queryAttribute("@cloneFromDir");
    StringBuffer ownPart;
    getLFNDirectoryUsingBaseDir(ownPart, lfn, "/");
    std::string ending(ownPart.text());
    if (!ending.empty() && ending.back() == '/')
        ending.pop_back();
    if (ending.size() <= 1 || !endsWith(directory, ending.c_str()))
        throwErrorf(errorNone, "Directory %s is not one of file %s", directory, lfn);
    return out.append(std::string(directory, strlen(directory) - ending.size()).c_str());
}

} // namespace

IFileDescriptor *findCloneSource(IQuirnPilkHelper &pilk, const char *lfn, IFileDescriptor &fdesc, bool cacheIt,
                                 bool isPrivilegedUser)
{
    if (beginsWithNoCase(lfn, "foreign") || beginsWithNoCase(lfn, "remote"))
        return nullptr;
    CloneSource source(pilk, lfn, fdesc, cacheIt, isPrivilegedUser);
    try {
        if (const char *storage = fdesc.queryProperties().queryAttribute("@cloneRemote"); isSet(storage))
            return source.findInRemoteStorage(storage);
        if (const char *store = fdesc.queryProperties().queryAttribute("@cloneFrom"); isSet(store))
            return source.findInOtherStore(store);
    } catch (IException *e) {
        Owned<IException> failure(e);
        if (traceLevel > 3)
            logException(e, "While looking for the source of %s", lfn);
    }
    return nullptr;
}
