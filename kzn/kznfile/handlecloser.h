#pragma once

#include "kzn/kznfile/cachethread.h"
#include "kzn/kznfile/livefiles.h"

/// Closes parts that were not used for a long time. If too many parts are open, it closes those that were not used for
/// the longest time. Local and remote parts have separate limits. It also opens parts that nobody has used yet, a
/// moment after they were found. This is necessary because a published file is deleted when another one takes its name,
/// and can then only be read if it is open.
class HandleCloser final : public CacheThread
{
public:
    explicit HandleCloser(LiveFiles &live) : CacheThread("CQuirnFileCache-HandleCloserThread"), live(live) {}
    ~HandleCloser() { stop(); }

    /// Requests a pass, which begins soon. Requests that come before it begins share this pass.
    void schedule(SettingLocality kind);

private:
    struct Candidate
    {
        Linked<CQuirnLazyFileIO> file;
        uint64_t idleNs; // as measured at the start of the pass, because readers keep changing it
    };
    using Candidates = std::vector<Candidate>;

    void run() override;
    void openUnused();
    void closeExpired(SettingLocality kind);
    std::vector<Owned<CQuirnLazyFileIO>> getLiveFiles() const;
    Candidates getOpenFiles(SettingLocality kind) const;
    void reportReopened(unsigned elapsedMs);

    LiveFiles &live;
    std::atomic<bool> closePending[NumLocalities]{};
    unsigned reopenedBefore = 0;
    uint64_t delayBefore = 0;
};
