#include "kzn/kznserver/activities/keyedlookup.h"
#include "kzn/kznplan/indexreadinfo.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/streams/prefixedrows.h"

KeyedLookup::KeyedLookup(IHVundKeyedJoinArg &helper, const RtlRecord &record, const CQuirnServerActivity &activity)
    : input(helper.queryIndexReadInputMeta()), helper(helper), activity(activity),
      keys(createLocalKeyManager(record, nullptr, &activity, true, !activity.isBlind()))
{
}

void KeyedLookup::start(const ReadIndex &searched, const IIndexReadActivityInfo *filtering)
{
    index = searched;
    rootIndex = filtering;
    accepted = rejected = 0;
    limits = KeyedJoinLimits(helper);
}

void KeyedLookup::reset()
{
    keys->clearFilter();
    keys->useKey(nullptr);
    openKey = nullptr;
    index.clear();
    matches.clear();
}

/// Now and then: it takes as long as a lookup.
void KeyedLookup::checkAbort()
{
    constexpr unsigned keysBetween = 256;
    if (++keysLookedAt % keysBetween == 0)
        activity.queryContext()->checkAbort();
}

void KeyedLookup::find(const void *left, uint64_t token)
{
    checkAbort();
    parts.clear();
    input.clear();
    matches.clear();
    candidates = 0;
    isReadHere = false;
    if (index.isEmpty() || !helper.leftRowCanMatch(left))
        return;
    input.make([&](ARowBuilder &out) { return helper.extractIndexReadInput(out, left); });
    for (unsigned partNo = 0; partNo < index.keySet->length(); ++partNo) {
        IKeyIndexSet *subFiles = index.keySet->querySet(partNo);
        for (unsigned i = 0; subFiles && i < subFiles->count(); ++i)
            if (IKeyIndex *key = subFiles->queryKey(i))
                findInKey(*key, partNo, i, token);
    }
}

void KeyedLookup::findInKey(IKeyIndex &key, unsigned partNo, unsigned subFile, uint64_t token)
{
    const bool isTopLevel = key.isTopLevelKey();
    if (openKey != &key) {
        keys->useKey(&key);
        keys->useTranslator(isTopLevel ? nullptr : index.queryTranslator(subFile));
        openKey = &key;
    }
    keys->clearFilter();
    helper.createSegmentMonitors(keys.get(), input.query());
    if (rootIndex)
        rootIndex->mergeSegmentMonitors(keys.get());
    keys->sealFilter();
    keys->rewind(false);
    if (isTopLevel)
        addParts(key, subFile);
    else
        readKey(partNo, token);
}

void KeyedLookup::addParts(const IKeyIndex &key, unsigned subFile)
{
    if (!key.isFullySorted())
        return parts.push_back({keys->selectedPartition(), subFile});
    while (keys->nextMatch())
        if (const auto partNo = unsigned(keys->queryFilePosition()))
            parts.push_back({partNo, subFile});
}

void KeyedLookup::readKey(unsigned partNo, uint64_t token)
{
    TransformCallbackAssociation association(callback, keys.get(), &activity);
    isReadHere = true;
    while (!limits.isPassed(candidates) && keys->nextMatch()) {
        checkAbort();
        ++candidates;
        const bool isKept = !limits.matches || matches.length() < limits.matches;
        if (!isKept && !limits.candidates)
            return;
        if (!isKept) // only the number matters
            continue;
        const byte *row = keys->queryRow();
        if (helper.indexMatches(input.query(), row, &callback)) {
            ++accepted;
            matches.append(makeMatch({keys->queryFilePosition(), token, uint16_t(partNo)}, row));
        } else {
            ++rejected;
        }
        callback.finishedRow();
    }
}

const void *KeyedLookup::makeMatch(const KeyedJoinHeader &header, const byte *row)
{
    if (!matchAllocator) {
        void *match = activity.queryContext()->queryRowManager().allocate(sizeof(header), activity.queryId());
        memcpy(match, &header, sizeof(header));
        return match;
    }
    RtlDynamicRowBuilder match(matchAllocator);
    CPrefixedRowBuilder fields(sizeof(header), match);
    const size32_t size = helper.extractJoinFields(fields, row, &callback);
    memcpy(match.row(), &header, sizeof(header));
    return match.finish(size32_t(sizeof(header)) + size);
}
