#pragma once

#include "kzn/kznkey/indexread.h"
#include "kzn/kznkey/keptconditions.h"
#include "kzn/kznplan/keyedjoin.h"
#include "kzn/kznserver/activities/joingroups.h"
#include "kzn/kznserver/activities/matchrows.h"
#include "kzn/kznserver/activities/sentrow.h"
#include "kzn/kznserver/activity.h"
#include "platform/runtime/activities/fetch.h"

#include <memory>
#include <optional>
#include <vector>

class IIndexReadActivityInfo;

/// Finds out where the matches for the left rows of a keyed join are.
///
/// The top-level key of an index says which parts can have matches, and the caller has to ask agents for these parts.
/// Keys that are open in this process are read at once.
class KeyedLookup
{
public:
    struct Part
    {
        unsigned partNo; // 0 stands for all parts that the channels have
        unsigned subFile;
        unsigned numFiles = 1; // how many files, from subFile on, are asked for this part
    };

    /// Borrows all arguments. Unless setMatchAllocator is called, matches consist of their headers only.
    KeyedLookup(IHVundKeyedJoinArg &helper, const RtlRecord &record, const CQuirnServerActivity &activity);
    void setMatchAllocator(IEngineRowAllocator *allocator) { matchAllocator = allocator; }
    /// Has the caller ask agents for keys whose copies on this machine are faulty.
    void leaveFaultyAlone() { leavesFaultyAlone = true; }

    void askHelper();       // call this at the start of each run
    KeyedJoinLimits limits; // limits for each left row in this run
    /// Without `filtering`, only the join filters. The index stays in use until the next call.
    void useIndex(const ReadIndex &searched, const IIndexReadActivityInfo *filtering);
    /// Reads the same index as `other`. Only the helper filters it.
    void startLike(const KeyedLookup &other)
    {
        askHelper();
        useIndex(other.index, nullptr);
    }
    /// Keeps the index open, because the next run usually reads the same one.
    void reset();
    bool hasSeveralKeys() const { return several.size() > 1; }
    /// Reports to the activity what the searches have counted.
    void noteCounts() const;

    /// From now on, matches are added to `rows` instead of `matches`. Borrows it.
    void keepMatchesIn(MatchRows &rows) { kept = &rows; }
    /// Starts the lookups of the first of these rows, so that they wait for memory at the same time. Returns the number
    /// of these rows. Call `find` for them next, in this order.
    size_t startSome(const LookedUpRow *rows, size_t count);
    void find(const void *left, uint64_t token); // looks up a left row
    // These are the results of `find`
    std::vector<Part> parts;
    void joinFiles();                                        // puts the same part of several files together in `parts`
    const SentRow &queryInput() const { return now->input; } // what agents need to know about the left row
    bool isReadHere; // whether a key was read in this process; `matches` and `found` are its results
    quirnmem::RowArray matches;
    KeyedJoinCount found;

    uint64_t accepted = 0, rejected = 0; // number of matches and of other candidates, in all runs

private:
    /// The search for one left row in the index.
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
        const void *wanted = nullptr; // `input`, or the left row itself if `input` would only be a copy of it
        const Owned<IKeyManager> keys;
        const IKeyIndex *openKey = nullptr; // the key that `keys` reads
        const void *madeFor = nullptr;      // the left row, if the search was started ahead
        std::optional<bool> isFound;        // whether there is a match, if `findFirst` has looked for it
    };

    /// A key of an index that has several.
    struct OneOfSeveral
    {
        IKeyIndex *key;
        unsigned partNo, subFile;
        std::unique_ptr<Search> search; // stays in this key; null until the key is first searched
    };

    void checkAbort();
    bool makeInput(Search &search, const void *left);
    void useKey(Search &search, IKeyIndex &key, unsigned subFile);
    void openKey(Search &search, IKeyIndex &key, unsigned subFile);
    void startIn(Search &search, IKeyIndex &key, unsigned subFile);
    void choose(IIndexReadContext &out, const void *wanted);
    void startAhead(const void *left);
    void openIndex(const ReadIndex &searched);
    void noteKeys(bool asksAgents);
    void findInKeys(uint64_t token);
    void findInTurn(uint64_t token);
    void findTogether(uint64_t token);
    void chooseKeys();
    Search &startIn(OneOfSeveral &one);
    template <class SearchAt> static void findFirst(size_t count, const SearchAt &at);
    void startWithConditions(Search &search, IKeyIndex &key, unsigned subFile);
    void read(Search &search, const IKeyIndex &key, unsigned partNo, unsigned subFile, uint64_t token);
    void addParts(IKeyManager &keys, const IKeyIndex &key, unsigned subFile, uint64_t token);
    void addPart(unsigned partNo, unsigned subFile, uint64_t token);
    Search &searchPart(const IKeyIndex &key);
    void readKey(Search &search, unsigned partNo, uint64_t token);
    void readRows(Search &search, unsigned most, unsigned partNo, uint64_t token);
    void keepMatch(const KeyedJoinHeader &header, const byte *row, size32_t size);
    const void *makeMatch(const KeyedJoinHeader &header, const byte *row);

    IHVundKeyedJoinArg &helper;
    const RtlRecord &record;
    const CQuirnServerActivity &activity;
    unsigned copies = 0;        // KJ... flags of the helper: copies that can be left out
    bool onlyCounts = false;    // whether the join needs no matches, only their number
    bool needsNoRows = false;   // whether the first key that is found tells this number
    const size32_t sizeOfPlace; // size of the file position that follows the fields in rows of keys
    IEngineRowAllocator *matchAllocator = nullptr;
    MatchRows *kept = nullptr;
    std::unique_ptr<Search> now;                // exists from the first start on
    std::vector<std::unique_ptr<Search>> ahead; // those from `numTaken` to `numStarted` are for the next rows
    size_t numTaken = 0, numStarted = 0;
    std::vector<OneOfSeveral> several;
    std::vector<OneOfSeveral *> chosen; // those that may have matches for the current row, in their order
    IKeyIndexSet *wholeFiles = nullptr; // the same keys as `several`; null if some are no whole files
    unsigned rowsWithMany = 0;          // how many rows came after one for which most keys were chosen
    std::vector<Part> leftAlone;        // what agents read in place of faulty copies
    bool leavesFaultyAlone = false;
    std::vector<std::unique_ptr<Search>> ofParts; // searches that stay in the parts of a small index
    KeptConditions conditions;                    // conditions for the current row, used for all these keys
    CIndexTransformCallback callback;
    ReadIndex index;
    IKeyIndex *onlyKey = nullptr; // the key that is read or asked for each row; null if there are several or none
    unsigned keysLookedAt = 0;
    const IIndexReadActivityInfo *rootIndex = nullptr;
};
