// Which of the configurations that a node has loaded it serves.
#pragma once

#include "kzn/kznstate/packagesetwatcher.h"
#include "platform/core/clock.h"
#include "platform/store/store.h"

#include <deque>
#include <optional>
#include <vector>

/// Nodes load what is published at different times, so one may have seen a state between two publications that others
/// never load: their agents could not answer its server. Each node therefore serves the latest state that the agents of
/// all nodes have loaded, which they tell each other in the cluster store. Who does not follow holds nobody up for
/// long.
///
/// A state waits here from its load until it, or a later one, is served. Used by the thread that reloads alone.
class LoadedStates
{
public:
    struct State
    {
        Linked<const CQuirnPackageSetWatcher> queries; // null: there is none to serve yet
        uint64_t change = 0;                           // the last of the store before it was loaded
    };

    void add(const CQuirnPackageSetWatcher *loaded, uint64_t change); // links
    /// What to serve from now on; the states before it are given up. Throws when the store is away: then all are given
    /// up, and what runs goes on.
    State takeNext();
    bool isEmpty() const { return waiting.empty(); }
    const CQuirnPackageSetWatcher *queryLatest() const // null before the first load
    {
        return waiting.empty() ? served.get() : waiting.back().queries.get();
    }

private:
    struct Retired
    {
        hash64_t hash;
        uint64_t untilNs; // the agents have it for longer
    };

    bool isShared() const;
    size_t findNext(SessionId asked, bool isSame);
    State take(size_t place);
    void tellOthers();
    void retire(const CQuirnPackageSetWatcher &queries);

    std::deque<State> waiting; // oldest first
    Linked<const CQuirnPackageSetWatcher> served;
    std::vector<Retired> retired;
    bool isTold = false;                  // the other nodes know of the latest
    ElapsedTimer sinceFirst, sinceLatest; // since those that wait were loaded
    SessionId session = 0;
    std::optional<ElapsedTimer> sinceOutage; // of the store
};
