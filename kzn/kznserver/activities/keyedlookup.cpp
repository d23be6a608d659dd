/*
 * Finds the index entries that match a left row, and gives them either as matches or as a list of
 * parts for agents to search. askHelper and useIndex come first; then startSome may begin searches
 * for several rows, and find is called for these rows in the same order. For each search the input
 * is made, the key is opened, and the conditions are set and sealed before the key is read. An
 * index with a single key takes a short way, while others go through findInKeys. `found` adds up
 * over all keys of a row, so the limits hold for the row.
 */
#include "kzn/kznserver/activities/keyedlookup.h"
#include "kzn/kznplan/indexreadinfo.h"
#include "platform/core/caught.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/hints.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/streams/prefixedrows.h"

KeyedLookup::Search::Search(const KeyedLookup &lookup)
    : input(lookup.helper.queryIndexReadInputMeta()),
      keys(createLocalKeyManager(lookup.record, nullptr, &lookup.activity, true, !lookup.activity.isBlind()))
{
}

// If the record has no trailing position field, the size of a row read from a key includes its
// position, and readRows subtracts sizeOfPlace to get the row alone.
KeyedLookup::KeyedLookup(IHVundKeyedJoinArg &helper, const RtlRecord &record, const CQuirnServerActivity &activity)
    : helper(helper), record(record), activity(activity),
      sizeOfPlace(record.hasTrailingFileposition() ? 0 : sizeof(offset_t))
{
}

void KeyedLookup::askHelper()
{
    copies = helper.getCopies();
    onlyCounts = helper.getJoinFlags() & JFexclude;
    limits = KeyedJoinLimits(helper);
    // To exclude a left row, one match is enough. If the helper also accepts every candidate, the
    // presence of an entry settles it, and readKey need not read the row.
    needsNoRows = onlyCounts && limits.matches == 1 && copies & KJacceptsall;
}

void KeyedLookup::useIndex(const ReadIndex &searched, const IIndexReadActivityInfo *filtering)
{
    rootIndex = filtering;
    if (!now)
        now = std::make_unique<Search>(*this);
    if (index.keySet.get() != searched.keySet.get() || index.translators.get() != searched.translators.get() ||
        index.parts.get() != searched.parts.get())
        openIndex(searched);
}

void KeyedLookup::openIndex(const ReadIndex &searched)
{
    ahead.clear();
    numTaken = numStarted = 0;
    // The searches must let go of their keys while the old index still holds them, so this comes
    // before the assignment.
    now->leaveKey();
    for (const std::unique_ptr<Search> &search : ofParts)
        search->leaveKey();
    index = searched;
    const bool asksAgents = leavesFaultyAlone && index.isLeftAlone();
    if (asksAgents)
        index.parts.clear();
    // noteKeys reads onlyKey, which therefore has to be set first. It is null if parts are open or
    // agents are asked, even for a single key, so that find goes through findInKeys.
    onlyKey = index.parts || asksAgents ? nullptr : index.queryOnlyKey();
    noteKeys(asksAgents);
}

void KeyedLookup::reset()
{
    // Searches begun ahead are recognized by the address of their left row, and a row of the next
    // run may get the same address. So none may be left over.
    numTaken = numStarted = 0;
    matches.clear();
}

void KeyedLookup::noteCounts() const
{
    if (now)
        now->keys->noteCounts();
    for (const auto *searches : {&ahead, &ofParts})
        for (const std::unique_ptr<Search> &search : *searches)
            search->keys->noteCounts();
    for (const OneOfSeveral &one : several)
        if (one.search)
            one.search->keys->noteCounts();
}

/// Checks only now and then whether the run has to end, because a check takes as long as a lookup.
inline void KeyedLookup::checkAbort()
{
    constexpr unsigned keysBetween = 256;
    if (++keysLookedAt % keysBetween == 0)
        activity.queryContext()->checkAbort();
}

// Returns how many of the rows to look up now. If the only key is not a top-level key, 20 rows get
// eight searches and the result is 8, while 3 rows with no searches from earlier calls get none
// and the result is 3.
size_t KeyedLookup::startSome(const LookedUpRow *rows, size_t count)
{
    numTaken = numStarted = 0;
    // The more lookups wait together, the better, but a search takes as long to make as it saves in a few lookups.
    const size_t worthMaking = !onlyKey || onlyKey->isTopLevelKey() || count < 4 ? 0 : count < 16 ? 2 : 8;
    while (ahead.size() < worthMaking)
        ahead.push_back(std::make_unique<Search>(*this));
    if (ahead.empty())
        return count;
    count = std::min(count, ahead.size());
    try {
        for (size_t i = 0; i < count; ++i)
            if (rows[i].left)
                startAhead(rows[i].left);
        findFirst(numStarted, [this](size_t i) -> Search & { return *ahead[i]; });
    } catch (...) {
        dropCaught(); // the failure occurs again when it is this row's turn
        numStarted = 0;
    }
    return count;
}

void KeyedLookup::startAhead(const void *left)
{
    Search &search = *ahead[numStarted];
    // A row that cannot match takes no search, so the next row gets it. With rows A, B and C, of
    // which B cannot match, ahead[1] is for C; find sees for B that it was made for another row
    // and leaves it there.
    if (!makeInput(search, left))
        return;
    startIn(search, *onlyKey, 0);
    search.madeFor = left;
    ++numStarted;
}

void KeyedLookup::find(const void *left, uint64_t token)
{
    checkAbort();
    parts.clear();
    matches.clear();
    found = {};
    isReadHere = false;
    if (numTaken < numStarted && ahead[numTaken]->madeFor == left)
        return read(*ahead[numTaken++], *onlyKey, 0, 0, token);
    if (!makeInput(*now, left))
        return;
    if (!onlyKey)
        return findInKeys(token);
    startIn(*now, *onlyKey, 0);
    now->keys->aim();
    read(*now, *onlyKey, 0, 0, token);
}

/// Lists the keys of an index that has several, or faulty copies.
void KeyedLookup::noteKeys(bool asksAgents)
{
    several.clear();
    leftAlone.clear();
    for (unsigned partNo = 0; !onlyKey && index.keySet && partNo < index.keySet->length(); ++partNo) {
        IKeyIndexSet *subFiles = index.keySet->querySet(partNo);
        // Part 0 stands for all parts and is used for a top-level key; another key is listed as
        // part 1. Keys left alone are not searched here: findInKeys adds them to the parts of each
        // row.
        for (unsigned i = 0; subFiles && i < subFiles->count(); ++i)
            if (IKeyIndex *key = subFiles->queryKey(i); key && asksAgents && key->isLeftAlone())
                leftAlone.push_back({key->isTopLevelKey() ? 0u : 1u, i});
            else if (key)
                several.push_back({key, partNo, i, nullptr});
    }
    chosen.clear();
    IKeyIndexSet *files = index.keySet && index.keySet->length() == 1 ? index.keySet->querySet(0) : nullptr;
    const auto isTop = [](const OneOfSeveral &one) { return one.key->isTopLevelKey(); };
    // findNextKey gives the number of a file in `files`, which is then used as a position in
    // `several`. The two agree only if no file was left out of the list.
    const bool areAllWhole =
        files && files->count() == several.size() && std::none_of(several.begin(), several.end(), isTop);
    wholeFiles = areAllWhole ? files : nullptr;
}

void KeyedLookup::findInKeys(uint64_t token)
{
    conditions.clear();
    choose(conditions, now->wanted);
    limits.matches ? findInTurn(token) : findTogether(token);
    parts.insert(parts.end(), leftAlone.begin(), leftAlone.end());
}

/// Searches one key after another, because the first one may have all matches that are wanted.
void KeyedLookup::findInTurn(uint64_t token)
{
    for (unsigned i = 0; i < several.size(); ++i) {
        if (!limits.wantsKey(found) && !several[i].key->isTopLevelKey())
            continue;
        if (wholeFiles && i && !found.candidates) { // probably, most of the others have no matches, either
            // `now` holds the conditions for findNextKey, as the keys are read by their own
            // searches. The candidates do not decrease, so a later pass that needs `now` has
            // prepared it at i = 1.
            if (i == 1)
                startWithConditions(*now, *several[0].key, 0);
            i = now->keys->findNextKey(*wholeFiles, i);
            if (i == several.size())
                return;
        }
        startIn(several[i]).keys->aim();
        read(*several[i].search, *several[i].key, several[i].partNo, several[i].subFile, token);
    }
}

void KeyedLookup::findTogether(uint64_t token)
{
    chooseKeys();
    for (OneOfSeveral *one : chosen)
        startIn(*one);
    findFirst(chosen.size(), [this](size_t i) -> Search & { return *chosen[i]->search; });
    for (OneOfSeveral *one : chosen)
        read(*one->search, *one->key, one->partNo, one->subFile, token);
}

/// Chooses the keys that may have matches for the current row. If these were most keys for the row before, they are
/// usually most keys again. To find that out would be in vain, so it is done for some rows only.
void KeyedLookup::chooseKeys()
{
    // With ten keys, 4 chosen for the last row mean that findNextKey is asked again, as 2 * 4 <
    // 10. With 6, all ten are taken and chosen.size() becomes 10, so it is asked only for every
    // eighth such row from then on.
    const bool areFew = wholeFiles && (2 * chosen.size() < several.size() || ++rowsWithMany % 8 == 0);
    if (areFew)
        startWithConditions(*now, *several[0].key, 0);
    const auto nextFrom = [&](unsigned i) { return areFew ? now->keys->findNextKey(*wholeFiles, i) : i; };
    chosen.clear();
    for (unsigned i = 0; (i = nextFrom(i)) < several.size(); ++i)
        chosen.push_back(&several[i]);
}

KeyedLookup::Search &KeyedLookup::startIn(OneOfSeveral &one)
{
    if (!one.search)
        one.search = std::make_unique<Search>(*this);
    startWithConditions(*one.search, *one.key, one.subFile);
    return *one.search;
}

/// Returns false if the row has no matches.
inline bool KeyedLookup::makeInput(Search &search, const void *left)
{
    search.input.clear();
    if (index.isEmpty() || !helper.leftRowCanMatch(left))
        return false;
    search.wanted = left;
    if (!kept || !(copies & KJcopiesinput)) { // otherwise no agent is asked, so the left row itself can be used
        search.input.make([&](ARowBuilder &out) { return helper.extractIndexReadInput(out, left); });
        search.wanted = search.input.query();
    }
    return true;
}

/// Finds the first match of each search that was started. Each step of a search needs memory that the step before has
/// begun to fetch, so all searches take one step before any takes the next one.
template <class SearchAt> void KeyedLookup::findFirst(size_t count, const SearchAt &at)
{
    for (size_t i = 0; i < count; ++i)
        at(i).keys->aim();
    for (size_t i = 0; i < count; ++i)
        if (Search &search = at(i); !search.openKey->isTopLevelKey())
            search.isFound = search.keys->nextMatch();
}

inline void KeyedLookup::useKey(Search &search, IKeyIndex &key, unsigned subFile)
{
    if (search.openKey != &key)
        openKey(search, key, subFile);
    // A key that is still open from the last row is not opened again, but its conditions and
    // isFound belong to that row and have to go.
    search.keys->clearFilter();
    search.isFound.reset();
}

void KeyedLookup::openKey(Search &search, IKeyIndex &key, unsigned subFile)
{
    search.keys->useKey(&key);
    search.keys->useTranslator(key.isTopLevelKey() ? nullptr : index.queryTranslator(subFile));
    search.openKey = &key;
}

void KeyedLookup::startIn(Search &search, IKeyIndex &key, unsigned subFile)
{
    useKey(search, key, subFile);
    choose(*search.keys, search.wanted);
    search.keys->sealFilter();
    search.keys->rewind(false);
}

void KeyedLookup::choose(IIndexReadContext &out, const void *wanted)
{
    helper.createSegmentMonitors(&out, wanted);
    if (rootIndex)
        rootIndex->mergeSegmentMonitors(&out);
}

/// Starts the search for the current row in one of several keys.
void KeyedLookup::startWithConditions(Search &search, IKeyIndex &key, unsigned subFile)
{
    useKey(search, key, subFile);
    // All keys of a row share the input in `now`, which must not be made anew until they are read.
    search.wanted = now->wanted;
    conditions.handTo(*search.keys);
    search.keys->sealFilter();
    search.keys->rewind(false);
}

inline void KeyedLookup::read(Search &search, const IKeyIndex &key, unsigned partNo, unsigned subFile, uint64_t token)
{
    if (key.isTopLevelKey())
        addParts(*search.keys, key, subFile, token);
    else
        readKey(search, partNo, token);
}

void KeyedLookup::addParts(IKeyManager &keys, const IKeyIndex &key, unsigned subFile, uint64_t token)
{
    if (!key.isFullySorted())
        return addPart(keys.selectedPartition(), subFile, token);
    // A match in a top-level key gives the number of a part. 0 is passed over, since addPart would
    // take it for all parts.
    while (keys.nextMatch())
        if (const auto partNo = unsigned(keys.queryFilePosition()))
            addPart(partNo, subFile, token);
}

/// Reads the part, or all parts if `partNo` is 0, or leaves that to the agents.
void KeyedLookup::addPart(unsigned partNo, unsigned subFile, uint64_t token)
{
    if (!index.parts)
        return parts.push_back({partNo, subFile});
    // If index.parts is set, onlyKey is null, so findInKeys has filled the conditions that
    // startWithConditions hands over. The limits are checked before each part, so none is searched
    // in vain once they are reached.
    index.visitParts(partNo, subFile, [&](unsigned part, IKeyIndex &key) {
        if (!limits.wantsKey(found))
            return false;
        Search &search = searchPart(key);
        startWithConditions(search, key, subFile);
        readKey(search, part, token);
        return true;
    });
}

void KeyedLookup::joinFiles()
{
    auto isBefore = [](const Part &one, const Part &other) {
        return one.partNo != other.partNo ? one.partNo < other.partNo : one.subFile < other.subFile;
    };
    if (!std::is_sorted(parts.begin(), parts.end(), isBefore))
        std::sort(parts.begin(), parts.end(), isBefore);
    // The list is joined in place, as numJoined does not pass the part being read. Files 0, 1 and
    // 3 of part 2 become two entries: file 0 with numFiles = 2, and file 3.
    size_t numJoined = 0;
    for (const Part &part : parts) {
        Part *last = numJoined ? &parts[numJoined - 1] : nullptr;
        if (last && last->partNo == part.partNo && last->subFile + last->numFiles == part.subFile)
            ++last->numFiles;
        else
            parts[numJoined++] = part;
    }
    parts.resize(numJoined);
}

KeyedLookup::Search &KeyedLookup::searchPart(const IKeyIndex &key)
{
    for (const std::unique_ptr<Search> &search : ofParts)
        if (search->openKey == &key || !search->openKey)
            return *search;
    return *ofParts.emplace_back(std::make_unique<Search>(*this));
}

inline void KeyedLookup::readKey(Search &search, unsigned partNo, uint64_t token)
{
    IKeyManager &keys = *search.keys;
    isReadHere = true;
    const unsigned most = limits.mostRows(found);
    // isFound tells of a match that findFirst has already moved to; another nextMatch would skip
    // it. If no more rows are wanted, nothing is sought.
    const bool isFound = most && (search.isFound ? *search.isFound : keys.nextMatch());
    if (isFound && kept && needsNoRows) {
        ++accepted;
        ++found.candidates;
        ++found.matches;
    } else if (isFound) {
        readRows(search, most, partNo, token);
    }
    // One more than the limit is enough to show that it was exceeded: with a limit of 100 and 40
    // counted, at most 61 more are skipped, which gives 101. The sum is made in 64 bits, so the
    // largest limit does not wrap to 0.
    if (!limits.wantsRow(found) && limits.wantsKey(found)) // the other candidates are only counted
        found.candidates += unsigned(keys.skipMatches(limits.candidates + uint64_t(1) - found.candidates));
}

/// Reads rows from the current match on.
inline void KeyedLookup::readRows(Search &search, unsigned most, unsigned partNo, uint64_t token)
{
    IKeyManager &keys = *search.keys;
    const void *wanted = search.wanted;
    TransformCallbackAssociation association(callback, &keys, &activity);
    do {
        const KeyRows rows = keys.readRows(most);
        for (unsigned i = 0; i < rows.count; ++i) {
            checkAbort();
            ++found.candidates;
            if (helper.indexMatches(wanted, rows[i], &callback)) {
                ++accepted;
                ++found.matches;
                // If the position is a field of the row, it may be stored in another form. For the last row, the keys
                // know it
                const bool isField = !sizeOfPlace && i + 1 == rows.count;
                const uint64_t position = isField ? keys.queryFilePosition() : rows.positionOf(i);
                keepMatch({position, token, uint16_t(partNo)}, rows[i], rows.sizeOf(i) - sizeOfPlace);
            } else {
                ++rejected;
            }
            callback.finishedRow();
        }
        most = rows.areLast ? 0 : limits.mostRows(found);
    } while (most && keys.nextMatch());
}

void KeyedLookup::keepMatch(const KeyedJoinHeader &header, const byte *row, size32_t size)
{
    if (kept && onlyCounts)
        return;
    if (kept && (copies & KJcopiesfields))
        kept->append(header, row, size);
    else if (kept)
        kept->append(header, [&](ARowBuilder &out) { return helper.extractJoinFields(out, row, &callback); });
    else
        matches.append(makeMatch(header, row));
}

const void *KeyedLookup::makeMatch(const KeyedJoinHeader &header, const byte *row)
{
    if (!matchAllocator) {
        // Without an allocator, a match is just its header, and the helper is not asked for
        // fields.
        void *match = activity.queryContext()->queryRowManager().allocate(sizeof(header), activity.queryId());
        memcpy(match, &header, sizeof(header));
        return match;
    }
    RtlDynamicRowBuilder match(matchAllocator);
    CPrefixedRowBuilder fields(sizeof(header), match);
    const size32_t size = helper.extractJoinFields(fields, row, &callback);
    // The header is written last, at the address that match.row() gives then, because the row may
    // move while the fields make it grow.
    memcpy(match.row(), &header, sizeof(header));
    return match.finish(size32_t(sizeof(header)) + size);
}
