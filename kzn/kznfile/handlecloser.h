#pragma once

#include "kzn/kznfile/cachethread.h"
#include "kzn/kznfile/livefiles.h"

/// Closes parts that were not used for long, and those used longest ago when too many are open. Local and remote parts
/// have limits of their own. Opens those that nobody has used yet, a moment after they were found: a published file
/// goes when another takes its name, and only who has it open can go on with it.
class HandleCloser final : public CacheThread
{
public:
    explicit HandleCloser(const LiveFiles &live) : CacheThread("CQuirnFileCache-HandleCloserThread"), live(live) {}
    ~HandleCloser() { stop(); }

    /// A pass soon; one that is still due serves all that ask for it.
    void schedule(SettingLocality kind);

private:
    struct Candidate
    {
        Linked<CQuirnLazyFileIO> file;
        uint64_t idleNs; // as it was when the pass looked: readers go on changing it
    };
    using Candidates = std::vector<Candidate>;

    void run() override;
    void openUnused();
    void closeExpired(SettingLocality kind);
    std::vector<Owned<CQuirnLazyFileIO>> getLiveFiles() const;
    Candidates getOpenFiles(SettingLocality kind) const;
    void reportReopened(unsigned elapsedMs);

    const LiveFiles &live;
    std::atomic<bool> closePending[NumLocalities]{};
    unsigned reopenedBefore = 0;
    uint64_t delayBefore = 0;
};
