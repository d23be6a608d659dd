/*
 * Keeps a flat file together with indexes on it that are built in memory, and gives queries a
 * reader that uses the index suiting their conditions best. load has to come first, because it
 * supplies the parts; setKeyInfo then builds the indexes. selectKey converts the conditions to the
 * stored rows, scores the indexes and returns null if none helps. createReader reads the file in
 * its own order instead and can divide it among several readers. Complete indexes are shared by
 * the queries under a lock and are identified by their descriptions.
 */
#include "kzn/kznfile/indexmanager.h"

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznkey/memoryindex.h"
#include "platform/observe/contextlogger.h"
#include "platform/observe/log.h"
#include "platform/tree/tree.h"

// Only an unbroken run of leading sort fields counts. If an index is sorted by fields 2, 0 and 1,
// and the conditions on 2 and 1 score 5 and 3, the result is 5, because field 0 has no condition.
unsigned ScoredRowFilter::scoreKey(const UnsignedArray &sortFields) const
{
    unsigned score = 0;
    for (unsigned field : sortFields) {
        const IFieldFilter *condition = findFilter(field);
        if (!condition)
            break;
        score += condition->getScore();
    }
    return score;
}

// The score of an index whose leading fields cover every condition. findBestIndex stops searching
// when it finds one.
unsigned ScoredRowFilter::getMaxScore() const
{
    unsigned score = 0;
    for (unsigned i = 0; i < numFilters(); ++i)
        score += queryFilter(i)->getScore();
    return score;
}

namespace {

class InMemoryIndexManager final : public CInterfaceOf<IInMemoryIndexManager>
{
public:
    // Begins with a file without parts, so that `file` is never null and an optional file that was
    // not loaded reads as empty.
    InMemoryIndexManager(const RtlRecord &recInfo, bool isOpt, const char *fileName)
        : format(recInfo.queryFormat()), recInfo(recInfo), isOpt(isOpt), fileName(fileName ? fileName : ""),
          file(new ChannelFile(nullptr))
    {
    }

    void load(IFileIOArray *files, bool preload) override
    {
        LockScope block(loading);
        // Only the first call decides which parts there are. A later one ignores its `files`, but
        // can still have them brought into memory.
        if (!loaded) {
            file.take(new ChannelFile(files));
            loaded = true;
        }
        if (preload)
            file->loadImage();
    }
    void setKeyInfo(const IPropertyTree &indexInfo) override;

    IDirectReader *selectKey(const ScoredRowFilter &filter, const ITranslatorSet *translators,
                             const IQuirnContextLogger &logctx) const override;
    IDirectReader *selectKey(MemoryBuffer &serializedPos, const ScoredRowFilter &filter,
                             const ITranslatorSet *translators) const override;
    IDirectReader *createReader(const RowFilter &filter, bool returnsGroups, offset_t readPos, unsigned partNo,
                                unsigned numParts, const ITranslatorSet *translators) const override;

private:
    using Index = Linked<const InMemoryIndex>;

    bool canBeIndexed() const;
    UnsignedArray findFields(const IPropertyTree &fieldSet) const;
    Index findIndex(const std::string &description) const;
    Index findBestIndex(const ScoredRowFilter &storedFilter) const;
    void addIndex(const UnsignedArray &sortFields);

    // Linked to keep the record alive, to which `recInfo` only refers.
    const Linked<IOutputMetaData> format;
    const RtlRecord &recInfo; // record of `format`
    const bool isOpt;
    const StringAttr fileName;

    Mutex loading;
    bool loaded = false;
    Owned<ChannelFile> file; // has no parts until load is called, which happens before any reader is created

    // Mutable, because const searches lock it, too.
    mutable CriticalSection activeCrit;
    std::vector<Index> activeIndexes GUARDED_BY(activeCrit); // contains only complete indexes
};

// ---- Indexes --------------------------------------------------------------------------------------------------------

bool InMemoryIndexManager::canBeIndexed() const
{
    constexpr offset_t tooLarge = offset_t(1) << 32; // entries have 32 bits
    // A file of 4 GiB less one byte is the largest that can be indexed.
    const bool isLarge = file->size() >= tooLarge, isGrouped = format->isGrouped();
    if (isLarge || isGrouped)
        logOperatorError("Cannot index file %s in memory: %s", fileName.get(),
                         isGrouped ? "it is grouped" : "it has 4 GiB or more");
    return !isLarge && !isGrouped;
}

void InMemoryIndexManager::setKeyInfo(const IPropertyTree &indexInfo)
{
    // This is no error for the query: without indexes, selectKey returns null.
    if (!canBeIndexed())
        return;
    // Having indexes implies having the image, whatever load was told about `preload`.
    file->loadImage();
    // If a field set is invalid, the indexes added before it remain.
    for (const IPropertyTree &fieldSet : eachMatch(indexInfo, "FieldSet"))
        addIndex(findFields(fieldSet));
}

UnsignedArray InMemoryIndexManager::findFields(const IPropertyTree &fieldSet) const
{
    UnsignedArray fields;
    for (const IPropertyTree &field : eachMatch(fieldSet, "Field")) {
        const char *name = field.queryAttribute("@name");
        if (!name || !*name)
            throwError(0, "Invalid MemIndex specification - missing field name");
        // The order of the fields becomes the sort order. An unknown field is appended as well,
        // but the array is then given up by the throw below.
        fields.append(recInfo.findField(name));
        if (fields.item(fields.length() - 1) != NotFound)
            continue;
        std::string known;
        for (unsigned i = 0; i < recInfo.countFields(); ++i)
            known += (i ? "," : "") + std::string(recInfo.nameOf(i));
        throwErrorf(0, "Invalid MemIndex specification - field name %s not found (fields are %s)", name,
                    known.empty() ? "<no fields found>" : known.c_str());
    }
    return fields;
}

// Builds outside the lock, so that other queries can go on using the existing indexes. That is why
// the description is looked up twice.
void InMemoryIndexManager::addIndex(const UnsignedArray &sortFields)
{
    Owned<InMemoryIndex> index(new InMemoryIndex(recInfo, sortFields));
    Index first;
    {
        LockScope block(activeCrit);
        // findIndex enters `activeCrit` again, so the lock has to admit the thread that already
        // holds it.
        if (findIndex(index->queryDescription()))
            return;
        // This reference keeps the index alive when the lock is released.
        if (!activeIndexes.empty())
            first = activeIndexes[0];
    }
    if (first)
        index->build(*file, *first);
    else
        index->build(*file);
    LockScope block(activeCrit);
    if (!findIndex(index->queryDescription())) // two queries may be loaded at the same time
        activeIndexes.emplace_back(index.get());
}

InMemoryIndexManager::Index InMemoryIndexManager::findIndex(const std::string &description) const
{
    LockScope block(activeCrit);
    for (const Index &index : activeIndexes)
        if (index->queryDescription() == description)
            return index;
    return {};
}

InMemoryIndexManager::Index InMemoryIndexManager::findBestIndex(const ScoredRowFilter &storedFilter) const
{
    const unsigned perfect = storedFilter.getMaxScore();
    // Beginning with 0 means that an index without a condition on its first field is not chosen.
    unsigned bestScore = 0;
    Index best;
    LockScope block(activeCrit);
    for (const Index &index : activeIndexes) {
        if (index->getTotalScore() <= bestScore)
            continue;
        const unsigned score = storedFilter.scoreKey(index->querySortFields());
        // With equal scores the earlier index wins: of 3, 5 and 5, the second is taken.
        if (score <= bestScore)
            continue;
        best = index;
        bestScore = score;
        if (score == perfect)
            break;
    }
    return best;
}

// ---- Readers --------------------------------------------------------------------------------------------------------

IDirectReader *InMemoryIndexManager::selectKey(const ScoredRowFilter &filter, const ITranslatorSet *translators,
                                               const IQuirnContextLogger &logctx) const
{
    // One converted filter has to fit the whole file, so its rows must not need different
    // translations.
    if (!inMemoryKeysEnabled || !translators || !translators->hasConsistentTranslation())
        return nullptr;
    ScoredRowFilter stored;
    // Scoring compares field numbers, so the conditions must use those of the stored rows, by
    // which the indexes are sorted.
    copyFilter(filter, *translators, 0, stored);
    const Index index = findBestIndex(stored);
    if (!index)
        return nullptr;
    if (doTrace(traceFilters))
        logctx.CTXLOG("Using key %s", index->queryDescription().c_str());
    // NotFound stands for the last row read, as there is none yet.
    return createIndexReader(*file, *index, std::move(stored), NotFound, translators);
}

// Continues an earlier read. It needs the index with the same description, because `lastRead` is a
// row number in that index and would mean another row in a different one. So it throws instead of
// choosing again.
IDirectReader *InMemoryIndexManager::selectKey(MemoryBuffer &serializedPos, const ScoredRowFilter &filter,
                                               const ITranslatorSet *translators) const
{
    const char *description;
    unsigned lastRead;
    serializedPos.read(description).read(lastRead);
    const Index index = findIndex(description);
    if (!index || !translators)
        throwInternalError();
    // With 10 rows, 0 to 9 are accepted. An empty index has no row to continue from.
    REQUIRE(lastRead < index->countRows());
    RowFilter stored;
    copyFilter(filter, *translators, 0, stored);
    return createIndexReader(*file, *index, std::move(stored), lastRead, translators);
}

IDirectReader *InMemoryIndexManager::createReader(const RowFilter &filter, bool returnsGroups, offset_t readPos,
                                                  unsigned partNo, unsigned numParts,
                                                  const ITranslatorSet *translators) const
{
    // Only an optional file may be read without having been loaded. It then has no rows.
    REQUIRE(loaded || isOpt);
    REQUIRE(partNo < numParts && readPos <= file->size());
    const auto &parts = file->queryParts();
    const size_t numFound = translators ? parts.size() : 0;
    // Neighbouring shares meet at the same bound, so each part is read once. Of 5 parts, two
    // readers get 0 to 1 and 2 to 4. If there are more readers than parts, some get nothing.
    const size_t first = numFound * partNo / numParts, end = numFound * (partNo + 1) / numParts;
    // `readPos` counts from the start of the share. If that starts at 300, 40 becomes 340. An
    // empty share may have no parts[first].
    if (first < end)
        readPos += parts[first].start;
    return createStreamReader(*file, createChannelStream(*file, first, end, readPos), filter, returnsGroups,
                              translators);
}

} // namespace

IInMemoryIndexManager *createInMemoryIndexManager(const RtlRecord &recInfo, bool isOpt, const char *fileName)
{
    return new InMemoryIndexManager(recInfo, isOpt, fileName);
}
