/*
 * Resolves the file names of queries to files to read or write, by the rules of the package they
 * belong to. A lookup tries the cache, the package's own superfiles and files, then its bases;
 * what is still missing is looked for in the file name service or locally, unless a compulsory
 * package forbids it for reading. Superfiles are put together by looking up each sub file the same
 * way, one level deeper. Writing reuses the lookup without the cache, to see what is there now.
 * The root package and the empty package map are made once, on first use.
 */
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/createresolvedfile.h"
#include "kzn/kznfile/filelookup.h"
#include "kzn/kznfile/writehandler.h"
#include "kzn/kznpilk/pilkhelper.h"
#include "kzn/kznplan/nodefiles.h"
#include "kzn/kznstate/packagenode.h"
#include "platform/core/errorof.h"
#include "platform/fileservice/fileservice.h"
#include "platform/observe/log.h"
#include "platform/udp/topology.h"
#include "platform/workunit/workunit.h"

/// Tells a user how queries of this package may name files by their path. The option is for queries without a package.
static std::string settingForPaths(const CPackageNode &package)
{
    const char *id = package.queryId();
    return id ? "resolveLocally=\"1\" in the package \"" + std::string(id) + "\"" : "--resolveLocally=true";
}

// ---- Files to read --------------------------------------------------------------------------------------------------

const IResolvedFile *CQuirnPackageNode::lookupFileName(const char *fileName, bool opt, bool useCache, bool cacheResult,
                                                       IConstWorkUnit *wu, bool ignoreForeignPrefix,
                                                       bool isPrivilegedUser, const KnownVersions *known) const
{
    StringBuffer name;
    expandLogicalFilename(name, fileName, wu, resolveLocally(), ignoreForeignPrefix);
    if (doTrace(traceQuirnFiles, traceMax))
        DBGLOG("lookupFileName %s", name.text());
    // Carried unchanged through bases and sub files, so that a whole superfile is resolved under
    // the same options.
    FileLookup how{useCache, cacheResult, isPrivilegedUser, known};
    Owned<const IResolvedFile> file;
    if (!name.isEmpty()) {
        file.take(lookupFile(name.text(), how));
        if (!file && !isCompulsory())
            file.take(resolveLFNusingPilkOrLocal(name.text(), how, AccessMode::readRandom, false, resolveLocally()));
    }
    if (file)
        return file.detach();

    // If the expansion leaves nothing, the message shows the name as the query gave it.
    const char *shown = name.isEmpty() && fileName ? fileName : name.text();
    // The first case that fits gives the hint. For data/in.csv in a package "sales" that is
    // neither compulsory nor resolves locally, it is the third: set resolveLocally="1" in the
    // package "sales".
    const std::string suffix = isCompulsory()                                      ? " (Package is compulsory)"
                               : shown && !strstr(shown, "::") && resolveLocally() ? " (there is no such file)"
                               : !resolveLocally() && shown && strchr(shown, '/')
                                   ? " (to read a file by its path, set " + settingForPaths(*this) + ")"
                               : oneShotQuirn && fileNameServicePilk.isEmpty()
                                   ? " (to use published files, name the configuration with --config=FILE)"
                                   : "";
    if (!opt && !pretendAllOpt) {
        StringBuffer message("Could not resolve filename ");
        message.append(shown).append(suffix.c_str());
        // The files were there when the package was loaded. As after a restored backup, there may soon be another one.
        if (!useCache && hasSuperFile(name.text()))
            throw static_cast<IPassingFailure *>(
                new ErrorOf<IPassingFailure>(MSGAUD_operator, errorFile, message.text()));
        // Reached when the lookup may use the cache or no superfile of that name is defined. The
        // type lets a caller tell an unknown name from the passing failure above.
        throw static_cast<IUnknownFile *>(new ErrorOf<IUnknownFile>(MSGAUD_operator, errorFile, message.text()));
    }
    if (doTrace(traceQuirnFiles))
        DBGLOG("Could not resolve OPT filename %s%s", shown, suffix.c_str());
    return nullptr;
}

const IResolvedFile *CQuirnPackageNode::lookupFile(const char *fileName, const FileLookup &how, unsigned depth) const
{
    if (how.useCache)
        if (const IResolvedFile *cached = fileCache->lookupCache(fileName, how.isPrivilegedUser))
            return cached;
    Owned<const IResolvedFile> file;
    // Once there is a list of sub files, neither a File element nor the bases are tried, even if
    // no sub file exists and the result is null.
    if (Owned<ISimpleNameList> subNames{resolveSuperFile(fileName)})
        file.take(createSuperFile(fileName, *subNames, how, depth));
    else if (IPropertyTree *own = findOwn("File", fileName))
        file.take(createFile(fileName, *own));
    else
        return lookupInBases(fileName, how, depth);
    // Files from the bases have returned above, and each base caches its own. A miss is not cached
    // either, so a file that turns up later can be found.
    if (file && how.cacheResult)
        fileCache->addCache(fileName, how.isPrivilegedUser, file.get());
    return file.detach();
}

const IResolvedFile *CQuirnPackageNode::lookupInBases(const char *fileName, const FileLookup &how, unsigned depth) const
{
    // The bases are known only to the derived class. The cast holds as long as every object is a
    // CQuirnPackage.
    auto &self = static_cast<const CQuirnPackage &>(*this);
    // The first base with the file wins, and it searches its own bases before the next one here
    // gets a turn, so the order of the bases matters. The depth stays the same, as a base is no
    // further level of superfile.
    for (unsigned i = 0; i < self.getBaseCount(); ++i)
        if (const IResolvedFile *found = self.getBaseNode(i)->lookupFile(fileName, how, depth))
            return found;
    return nullptr;
}

const IResolvedFile *CQuirnPackageNode::createFile(const char *fileName, IPropertyTree &element) const
{
    Owned<IFileDescriptor> parts(createFileDescriptorFromQuirnXML(&element));
    Owned<IResolvedFileCreator> file(createResolvedFile(fileName, nullptr, false));
    file->addSubFile(parts.get(), nullptr);
    return file.detach();
}

/// Makes a superfile of the sub files that exist. Returns null if none of them does.
const IResolvedFile *CQuirnPackageNode::createSuperFile(const char *name, const ISimpleNameList &subNames,
                                                        const FileLookup &how, unsigned depth) const
{
    constexpr unsigned maxDepth = 100;
    // Stops the recursion of a superfile that leads back to itself. The depth starts at 0, so 101
    // nested levels pass and the next one, at depth 101, throws.
    if (depth > maxDepth)
        throwErrorf(MSGAUD_operator, errorFile, "Superfile %s of package %s contains itself", name, queryId());
    Owned<IResolvedFileCreator> superFile;
    for (unsigned i = 0; i < subNames.count(); ++i) {
        const char *subName = subNames.item(i);
        if (!subName || !*subName)
            continue;
        // Sub names are not expanded as the names from queries are, so the mark is taken off here:
        // ~a::b is looked up as a::b.
        if (*subName == '~')
            ++subName;
        if (doTrace(traceQuirnFiles, traceDetailed))
            DBGLOG("Looking up subfile %s", subName);
        // Starts again at the package that defines the superfile. If that is a base, definitions
        // in the package that the query belongs to do not replace its sub files.
        Owned<const IResolvedFile> sub(lookupFile(subName, how, depth + 1));
        if (!sub)
            sub.take(resolveLFNusingPilkOrLocal(subName, how, AccessMode::readRandom, false, resolveLocally()));
        if (!sub)
            continue;
        // Made only when the first sub file turns up, which is why the result is null if there are
        // none.
        if (!superFile)
            superFile.take(createResolvedFile(name, nullptr, true));
        superFile->addSubFile(sub.get());
    }
    return superFile.detach();
}

IPTreeIterator *CQuirnPackageNode::getInMemoryIndexInfo(const IPropertyTree &graphNode) const
{
    auto kind = VundActivityKind(graphNode.readInt("att[@name='_kind']/@value"));
    // A node without a file name yields null here, just as the interface allows.
    const char *fileName = queryNodeFileName(graphNode, kind);
    return fileName ? lookupElements("SuperFile", fileName, "MemIndex") : nullptr;
}

RecordTranslationMode CQuirnPackageNode::getSysFieldTranslationEnabled() const { return fieldTranslationEnabled; }

// ---- Preloading -----------------------------------------------------------------------------------------------------

void CQuirnPackageNode::checkPreload()
{
    if (!isPreload())
        return;
    // Only a signer that is not empty makes the files of this package be looked up as for a
    // privileged user.
    const char *signer = node->queryText("att[@name=\"signedBy\"]/@value");
    for (const IPropertyTree &superFile : eachMatch(*node, "SuperFile")) {
        const char *id = superFile.queryAttribute("@id");
        if (!id)
            continue;
        // Caught for each file, so that one that cannot be opened does not keep the others from
        // being preloaded.
        try {
            preload(id, signer && *signer);
        } catch (IException *e) {
            Owned<IException> failure(e);
            logException(e, "Failed to preload file %s for package node %s", id, queryId());
        }
    }
}

void CQuirnPackageNode::preload(const char *fileName, bool isPrivilegedUser)
{
    const IResolvedFile *file = lookupFileName(fileName, false, true, true, nullptr, true, isPrivilegedUser);
    // Stored before the parts are opened, so the array already holds the file if opening throws.
    preloaded.append(file);
    for (unsigned channel : Owned<const ITopologyServer>(getTopology())->queryChannels())
        openFileParts(*file, channel);
}

// ---- Files to write -------------------------------------------------------------------------------------------------

[[noreturn]] static void failWriting(const char *name)
{
    // A slash marks a path: out/result.csv gets the hint about names like folder::file, while a
    // plain name gets the bare message.
    const bool isPath = name && strchr(name, '/');
    throwErrorf(MSGAUD_operator, errorFile, "Cannot write %s%s", name,
                isPath ? ": queries can read from paths, but have to write to names like folder::file" : "");
}

IQuirnWriteHandler *CQuirnPackageNode::createWriteHandler(const char *fileName, bool overwrite, bool extend,
                                                          const StringArray &clusters, IConstWorkUnit *wu,
                                                          bool isPrivilegedUser) const
{
    StringBuffer name;
    expandLogicalFilename(name, fileName, wu, false, false);
    // Both caches are off because the checks below depend on whether the file exists at this
    // moment.
    constexpr bool useCache = false, cacheResult = false, alwaysCreate = true;
    FileLookup how{useCache, cacheResult, isPrivilegedUser};
    Owned<const IResolvedFile> present;
    if (!name.isEmpty())
        present.take(lookupFile(name.text(), how));
    // With alwaysCreate, the result can stand for a file that is not there yet, hence the separate
    // question to exists() below.
    if (!present && !name.isEmpty())
        present.take(
            resolveLFNusingPilkOrLocal(name.text(), how, AccessMode::writeSequential, alwaysCreate, resolveLocally()));
    if (!present)
        failWriting(name.isEmpty() ? fileName : name.text());
    bool replaces = present->exists();
    // Concerns new files only. With a store and without local resolution, a new file
    // out/result.csv is refused, while folder::result passes, and so does any file that exists
    // already.
    if (!replaces && !strstr(name.text(), "::") && !resolveLocally() && !fileNameServicePilk.isEmpty())
        throwErrorf(
            MSGAUD_user, errorFile,
            "Cannot write %s: published files have names like folder::file. To write to a path on this machine, "
            "set %s",
            name.text(), settingForPaths(*this).c_str());
    if (replaces)
        checkReplaces(present->queryFileName(), overwrite, extend);
    if (replaces && present->isSuperFile())
        throwUnimplemented("Replacing a superfile");
    // From here on, name is the physical name if there is one, also in the error message below.
    const char *physicalName = present->queryPhysicalName();
    if (physicalName && *physicalName)
        name = StringBuffer(physicalName);

    Owned<IQuirnPilkHelper> pilk(connectToPilk(0));
    bool hasStore = !fileNameServicePilk.isEmpty();
    // The two flags are never both true. Without a store they are true and false; with one, false
    // and true, or both false if the package resolves locally.
    Owned<ILocalOrDistributedFile> file(
        createLocalOrDistributedFile(name.text(), !hasStore, hasStore && !resolveLocally(), AccessMode::writeSequential,
                                     isPrivilegedUser, &clusters));
    if (!file)
        throwErrorf(MSGAUD_operator, errorFile, "Cannot write %s", name.text());
    // The handler takes over the file, while the helper is only lent and this method still
    // releases its own reference.
    return createQuirnWriteHandler(pilk.get(), file.detach(), clusters, overwrite);
}

// ---- Packages that the process always has ---------------------------------------------------------------------------

const IQuirnPackage &queryRootQuirnPackage()
{
    // The configuration has to be in topology before the first call, because the package is built
    // from it then. It is returned only after its hash is set and its bases are resolved, so
    // callers get it complete.
    static Singleton<CQuirnPackage> root;
    return *root.query([] {
        auto *package = new CQuirnPackage(topology.get());
        package->setHash(0); // a query has the same hash on every node, whatever its configuration
        package->resolveBases(nullptr);
        return package;
    });
}

CQuirnPackageMap &queryEmptyQuirnPackageMap()
{
    // All callers share this one map, and the reference is not const: a change made through it
    // shows everywhere.
    static Singleton<CQuirnPackageMap> empty;
    return *empty.query([] { return new CQuirnPackageMap("<none>", nullptr, true); });
}
