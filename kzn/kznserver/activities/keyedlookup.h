#pragma once

#include "kzn/kznkey/indexread.h"
#include "kzn/kznkey/keptconditions.h"
#include "kzn/kznplan/keyedjoin.h"
#include "kzn/kznserver/activities/matchrows.h"
#include "kzn/kznserver/activities/sentrow.h"
#include "kzn/kznserver/activity.h"
#include "platform/runtime/activities/fetch.h"

#include <memory>
#include <vector>

class IIndexReadActivityInfo;

/// Finds out where the matches of a keyed join's left rows are.
///
/// The top-level key of an index says which parts can have some: agents are to be asked for these. Keys that are open
/// in this process are read at once.
class KeyedLookup
{
public:
    struct Part
    {
        unsigned partNo; // 0: all that the channels have
        unsigned subFile;
    };

    /// Borrows all. Without an allocator for them, matches are headers alone.
    KeyedLookup(IHVundKeyedJoinArg &helper, const RtlRecord &record, const CQuirnServerActivity &activity);
    void setMatchAllocator(IEngineRowAllocator *allocator) { matchAllocator = allocator; }

    void start(const ReadIndex &searched, const IIndexReadActivityInfo *filtering); // null: only the join filters
    /// What another one reads, which only its helper filters.
    void startLike(const KeyedLookup &other) { start(other.index, nullptr); }
    void reset();

    /// From now on matches go there, and not into `matches`. Borrowed.
    void keepMatchesIn(MatchRows &rows) { kept = &rows; }
    /// `following`: the row that comes next, or null. Reads of memory for it overlap with this lookup.
    void find(const void *left, uint64_t token, const void *following = nullptr);
    // What it has found
    std::vector<Part> parts;
    const SentRow &queryInput() const { return now->input; } // of the left row
    bool isReadHere;                                         // some key was; then these are its results
    quirnmem::RowArray matches;
    KeyedJoinCount found;

    uint64_t accepted = 0, rejected = 0; // matches and other candidates, of all rows of the run

private:
    /// The way of one left row into the index.
    struct Search
    {
        explicit Search(const KeyedLookup &lookup);
        void leaveKey()
        {
            keys->clearFilter();
            keys->useKey(nullptr);
            openKey = nullptr;
        }
        SentRow input;
        const void *wanted = nullptr; // that, or the left row where it would only be a copy
        const Owned<IKeyManager> keys;
        const IKeyIndex *openKey = nullptr; // that they read
        const void *madeFor = nullptr;      // the row whose first match the keys are on the way to
    };

    void checkAbort();
    bool makeInput(Search &search, const void *left);
    void useKey(Search &search, IKeyIndex &key, unsigned subFile);
    void startIn(Search &search, IKeyIndex &key, unsigned subFile);
    void choose(IIndexReadContext &out, const void *wanted);
    void prepare(const void *left);
    void aimNext();
    void noteKeys();
    void findInKeys(uint64_t token);
    void aimAt(size_t number);
    void read(Search &search, const IKeyIndex &key, unsigned partNo, unsigned subFile, uint64_t token);
    void addParts(IKeyManager &keys, const IKeyIndex &key, unsigned subFile);
    void readKey(Search &search, unsigned partNo, uint64_t token);
    void readRows(Search &search, unsigned most, unsigned partNo, uint64_t token);
    void keepMatch(const KeyedJoinHeader &header, const byte *row, size32_t size);
    const void *makeMatch(const KeyedJoinHeader &header, const byte *row);

    IHVundKeyedJoinArg &helper;
    const RtlRecord &record;
    KeyedJoinLimits limits; // of each row
    const CQuirnServerActivity &activity;
    unsigned copies = 0;        // KJ..., of the helper: they are left out
    const size32_t sizeOfPlace; // what rows of keys have behind their fields
    IEngineRowAllocator *matchAllocator = nullptr;
    MatchRows *kept = nullptr;
    std::unique_ptr<Search> now, next; // from the first start on; the second once a following row was given
    bool isNextPrepared = false;       // and not aimed yet
    struct OneOfSeveral
    {
        IKeyIndex *key;
        unsigned partNo, subFile;
    };
    std::vector<OneOfSeveral> several;
    std::vector<std::unique_ptr<Search>> ofKeys; // each stays in its file
    KeptConditions conditions;                   // of the present row, for these
    CIndexTransformCallback callback;
    ReadIndex index;
    IKeyIndex *onlyKey = nullptr; // of that; null: several, or none
    unsigned keysLookedAt = 0;
    const IIndexReadActivityInfo *rootIndex = nullptr;
};
