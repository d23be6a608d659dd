/*
 * Opens the keys of an index and finds out whether this process can read them itself or has to
 * leave them to agents. After open, openParts may replace top-level keys by the keys to which they
 * lead; the questions about where the keys are depend on that. joinKeys then puts the keys of the
 * parts and subfiles into one set for a merger. The callback at the end lends blobs to transforms
 * until their row is finished.
 */
#include "kzn/kznkey/indexread.h"
#include "kzn/kznfile/resolvedfile.h"
#include "platform/runtime/activities/index.h"

IndexFormat::IndexFormat(IHVundIndexReadBaseArg &helper)
    : IndexFormat(helper.queryProjectedDiskRecordSize(), helper.getProjectedFormatCrc(), helper.queryDiskRecordSize(),
                  helper.getDiskFormatCrc())
{
}

void ReadIndex::open(const IResolvedFile &file, const IndexFormat &format, RecordTranslationMode mode, bool isOpt,
                     unsigned channel, const char *queryName)
{
    keySet.take(file.getKeyArray(isOpt, channel));
    // The keys have to be there first, because the translators are made for them.
    translators.take(file.getTranslators(int(format.projectedCrc), format.projected.get(), int(format.expectedCrc),
                                         format.expected.get(), mode, FileFormatMode::index, queryName, keySet.get()));
    numParts = file.getNumParts();
    // These belong to the file that was open before. So openParts has to be called again after
    // each open.
    allKeys.clear();
    parts.clear();
}

void ReadIndex::openParts(const IResolvedFile &file)
{
    // An index without top-level keys is complete already, so `parts` stays null for it.
    if (!areKeysHere())
        parts.take(file.getSmallKeyArray());
}

void ReadIndex::clear()
{
    keySet.clear();
    translators.clear();
    allKeys.clear();
    parts.clear();
}

IKeyIndex *ReadIndex::queryOnlyKey() const
{
    // The key may be a top-level key: the caller has to check that.
    IKeyIndexSet *part = keySet && keySet->length() == 1 ? keySet->querySet(0) : nullptr;
    return part && part->count() == 1 ? part->queryKey(0) : nullptr;
}

bool ReadIndex::areWholeFilesHere() const
{
    const bool haveOneLayout =
        !translators || (!translators->isTranslatingKeyed() && translators->hasConsistentTranslation());
    if (parts)
        return haveOneLayout;
    IKeyIndexSet *files = keySet && keySet->length() == 1 ? keySet->querySet(0) : nullptr;
    const unsigned count = files ? files->count() : 0;
    for (unsigned i = 0; i < count; ++i)
        if (const IKeyIndex *key = files->queryKey(i); !key || key->isTopLevelKey())
            return false;
    // A single file has one layout even if it is translated. Two files with a keyed translation
    // give false, and so does an index without files.
    return count == 1 || (count && haveOneLayout);
}

bool ReadIndex::areKeysHere() const
{
    unsigned numKeys = 0;
    for (unsigned part = 0; keySet && part < keySet->length(); ++part) {
        IKeyIndexSet *subFiles = keySet->querySet(part);
        for (unsigned i = 0; subFiles && i < subFiles->count(); ++i)
            if (const IKeyIndex *key = subFiles->queryKey(i)) {
                // A top-level key only leads to other keys, so it counts as present only if those
                // are in `parts`.
                if (key->isTopLevelKey() && !parts)
                    return false;
                ++numKeys;
            }
    }
    // False if there are no keys at all.
    return numKeys;
}

// Looks through every key, so isLeftAlone calls it only after a faulty copy was found somewhere.
bool ReadIndex::isAnyLeftAlone() const
{
    for (const IKeyArray *keys : {keySet.get(), parts.get()})
        for (unsigned part = 0; keys && part < keys->length(); ++part) {
            const IKeyIndexSet *files = keys->querySet(part);
            for (unsigned i = 0; files && i < files->count(); ++i)
                if (const IKeyIndex *key = files->queryKey(i); key && key->isLeftAlone())
                    return true;
        }
    return false;
}

void ReadIndex::checkMerging() const
{
    if (translators && translators->isTranslatingKeyed())
        throwError(errorUnimplemented, "Keyed Layout translation is not available when merging key parts or "
                                       "smart-stepping, as it may change record order");
    if (translators && !translators->hasConsistentTranslation())
        throwError(errorUnimplemented, "Mixture of layout translation is not available when merging key parts or "
                                       "smart-stepping");
}

void ReadIndex::joinKeys(bool isStepped)
{
    if (allKeys)
        return;
    // Filled separately, so that allKeys stays null if a check throws.
    Owned<IKeyIndexSet> joined(createKeyIndexSet());
    const IKeyArray *all = parts ? parts.get() : keySet.get();
    const unsigned numParts = all ? all->length() : 0;
    if (isStepped || numParts > 1)
        checkMerging();
    unsigned numFiles = 0;
    for (unsigned part = 0; part < numParts; ++part)
        if (const IKeyIndexSet *files = all->querySet(part))
            numFiles = std::max(numFiles, files->count());
    // The parts of one subfile come together: with 2 subfiles and 3 parts, the first three keys
    // belong to subfile 0. Missing keys leave no gap, so a key's place does not tell its part.
    for (unsigned i = 0; i < numFiles; ++i)
        for (unsigned part = 0; part < numParts; ++part) {
            IKeyIndexSet *files = all->querySet(part);
            IKeyIndex *key = files && i < files->count() ? files->queryKey(i) : nullptr;
            if (!key)
                continue;
            REQUIRE_AS(!key->isTopLevelKey(), "!k->isTopLevelKey()");
            joined->append(key);
        }
    allKeys.take(joined.detach());
}

void applyFilter(IKeyManager &manager, IHVundIndexReadBaseArg &helper)
{
    // Without this, the conditions of the earlier run would still apply. Sealing has to wait until
    // the helper has added its own.
    manager.clearFilter();
    helper.createSegmentMonitors(&manager);
    manager.sealFilter();
}

const byte *CIndexTransformCallback::lookupBlob(uint64_t id)
{
    REQUIRE(keyManager);
    // Set before fetching, so that the blobs are dropped even if that throws. The result is valid
    // until finishedRow or setManager is called.
    cleanupRequired = true;
    size32_t size;
    return keyManager->fetchBlob(id, size, ctx);
}

void CIndexTransformCallback::dropBlobs()
{
    cleanupRequired = false;
    // Still the manager that fetched the blobs, because setManager calls finishedRow before it
    // changes the pointer.
    if (keyManager)
        keyManager->dropBlobs();
}
