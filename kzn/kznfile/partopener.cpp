#include "kzn/kznfile/partopener.h"

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/fileioarray.h"
#include "kzn/kznfile/lazyfile.h"
#include "kzn/kznfile/partlocations.h"
#include "platform/index/keyindex.h"
#include "platform/observe/log.h"
#include "platform/observe/repeated.h"
#include "platform/store/filemark.h"
#include "platform/tree/config.h"
#include "platform/udp/topology.h"

#include <algorithm>
#include <optional>

/// Opens a part. Returns false if the part does not exist and is optional.
bool PartOpener::tryOpen(const SubFile &sub, auto open)
{
    try {
        open();
        return true;
    } catch (IException *e) {
        Owned<IException> failure(e);
        StringBuffer text("Could not load file ");
        e->errorMessage(sub.descriptor->describe(text).append(": "));
        if (isDueAgain(text.text()))
            logOperatorError(e->errorCode(), "%s", text.text());
        if (!isOpt || !dynamic_cast<IPartNotFound *>(e))
            throw failure.detach();
        leftOut = true;
        return false;
    }
}

ILazyFileIO *PartOpener::openPart(const SubFile &sub, unsigned number, QuirnFileType fileType)
{
    IPartDescriptor *part = sub.descriptor->queryPartAt(number);
    REQUIRE_AS(part, "pdesc");
    IPartDescriptor *remotePart = queryMatchingRemotePart(part, sub.remote.get(), number);
    parts.emplace_back(
        createPhysicalFile(sub.name.get(), *part, remotePart, fileType, sub.countParts(), startCopy, channel));
    return parts.back().getLink();
}

IFileIOArray *PartOpener::createFileArray()
{
    Owned<CFileIOArray> files(new CFileIOArray);
    for (unsigned i = 0; i < subFiles.size(); ++i) {
        const SubFile &sub = subFiles[i];
        for (unsigned number = 0; number < sub.countParts(); ++number) {
            Owned<ILazyFileIO> file;
            if (isPartOfChannel(number, channel) &&
                tryOpen(sub, [&] { file.take(openPart(sub, number, QUIRN_FILE)); })) {
                const IPropertyTree &part = sub.descriptor->queryPartAt(number)->queryProperties();
                files->addFile(file.detach(), offset_t(part.readInt64("@offset")), i, sub.name.get(), sub.formatCrc);
            } else {
                files->addFile(nullptr, 0, i, nullptr, 0);
            }
        }
    }
    return files.detach();
}

// ---- Indexes --------------------------------------------------------------------------------------------------------

/// Returns how many bytes to read at once from a remote place, or 0 to read only as many as needed.
static unsigned getBlockedReadSize(IPartDescriptor &part, unsigned channel)
{
    if (part.queryProperties().readBool("@local"))
        return 0;
    const unsigned level = Owned<const ITopologyServer>(getTopology())->getChannelInfo(channel).myReplicationLevel;
    const unsigned copy = level < part.countCopies() ? level : 0;
    return getPartPlaneAttr(part, copy, BlockedRandomIO, unsigned(getExpertOptionInt("blockedRandomIOKB", 0)) * 1024);
}

IKeyIndex *PartOpener::openKey(const SubFile &sub, unsigned number, bool isTopLevel)
{
    Owned<ILazyFileIO> file(openPart(sub, number, QUIRN_KEY));
    IPartDescriptor &part = *sub.descriptor->queryPartAt(number);
    // Use the local name, because the cache of files uses it to remove replaced versions.
    Owned<IKeyIndex> key(createKeyIndex(file->queryFilename(), file->getCrc(), file->queryDelayedFile(),
                                        file->getFileIdx(), isTopLevel, getBlockedReadSize(part, channel)));
    if (!lazyOpen)
        key->numRows(); // opens the index
    return key.detach();
}

IKeyArray *PartOpener::createKeyArray(const char *name)
{
    Owned<IKeyArray> parts(createEmptyKeyArray());
    if (!channel) {
        if (Owned<IKeyIndexSet> keys{createTopLevelKeySet(name)})
            parts->append(keys.get());
        return parts.detach();
    }
    return createPartArray();
}

/// Returns the size of a part on this machine's disk, or nothing if the disk does not have the published version. This
/// is only known if the name or the time of the file shows its version.
static std::optional<offset_t> findOnDisk(IPartDescriptor &part)
{
    StringBuffer path;
    part.getLocalPath(path, 0);
    const PartVersion version = getVersion(part);
    const FileStamp stamp = getFileStamp(path.text());
    if (!stamp.exists() || (version.modified.isNull() && !findUniqueSuffix(path.text())) ||
        fileUpToDate(*Owned<IFile>(createFileObject(path.text())), version) != FileIsValid)
        return {};
    return stamp.size;
}

bool PartOpener::areSmallAndHere() const
{
    const offset_t small = getSmallIndexSize();
    offset_t size = 0;
    for (const SubFile &sub : subFiles)
        for (unsigned number = 0; number < sub.countParts(); ++number) {
            const std::optional<offset_t> found = findOnDisk(*sub.descriptor->queryPartAt(number));
            if (!found || (size += *found) > small)
                return false;
        }
    return true;
}

IKeyArray *PartOpener::createSmallKeyArray()
{
    Owned<IKeyArray> keys(createPartArray());
    const bool areHere =
        foundAll() && std::none_of(parts.begin(), parts.end(), [](auto &part) { return part->isRemote(); });
    return areHere ? keys.detach() : nullptr; // a part may have been removed since, or was opened on another machine
}

IKeyArray *PartOpener::createPartArray()
{
    Owned<IKeyArray> parts(createEmptyKeyArray());
    unsigned numParts = 0;
    for (const SubFile &sub : subFiles)
        numParts = std::max(numParts, sub.countKeyParts());
    parts->append(nullptr);
    for (unsigned number = 0; number < numParts; ++number) {
        Owned<IKeyIndexSet> keys(isPartOfChannel(number, channel) ? createKeySet(number) : nullptr);
        parts->append(keys.get());
    }
    return parts.detach();
}

IKeyIndexSet *PartOpener::createKeySet(unsigned number)
{
    Owned<IKeyIndexSet> keys(createKeyIndexSet());
    for (const SubFile &sub : subFiles) {
        Owned<IKeyIndex> key;
        if (number < sub.countKeyParts())
            tryOpen(sub, [&] { key.take(openKey(sub, number, false)); });
        keys->append(key.get());
    }
    return keys.detach();
}

IKeyIndexSet *PartOpener::createTopLevelKeySet(const char *name)
{
    Owned<IKeyIndexSet> keys(createKeyIndexSet());
    bool any = false;
    for (const SubFile &sub : subFiles) {
        Owned<IKeyIndex> key;
        if (const unsigned numParts = sub.countParts())
            tryOpen(sub, [&] { key.take(openKey(sub, numParts - 1, numParts > 1)); });
        any |= bool(key);
        keys->append(key.get());
    }
    if (any)
        return keys.detach();
    if (!isOpt)
        throwErrorf(MSGAUD_operator, errorFile, "Key %s has no key parts", name);
    constexpr int missingOptionalFile = 1463;
    if (doTrace(traceMissingOptFiles))
        logOperatorError(missingOptionalFile, "Key %s has no key parts", name);
    leftOut = true;
    return nullptr;
}
