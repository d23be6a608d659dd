#include "kzn/kznfile/handlecloser.h"
#include "kzn/kzn/settings.h"
#include "platform/index/keycache.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/log.h"
#include "platform/store/filemark.h"

#include <algorithm>

constexpr unsigned lookIntervalMs = 1000, reportIntervalMs = 60000, passIntervalMs = 600000;

static const char *getKindName(SettingLocality kind) { return kind == RemoteFiles ? "remote" : "local"; }
static unsigned long long toMs(uint64_t ns) { return ns / 1000000; }

void HandleCloser::schedule(SettingLocality kind)
{
    if (closePending[kind].exchange(true))
        return;
    DBGLOG("closeExpired %s scheduled - %u files open", getKindName(kind), numFilesOpen[kind].load());
    wake();
}

/// Logs a failure and goes on: the next pass tries again.
template <class F> static void guarded(const char *what, F step)
{
    try {
        step();
    } catch (...) {
        logCaught(what);
    }
}

void HandleCloser::run()
{
    if (traceLevel)
        DBGLOG("HandleCloser thread %p starting", static_cast<void *>(this));
    reopenedBefore = filesReopened;
    delayBefore = reopenedDelayNs;
    ElapsedTimer sinceReport, sincePass;
    for (;;) {
        bool isDue = sleep(lookIntervalMs);
        if (isStopping())
            break;
        guarded("While looking for changed indexes", noticeChangedIndexes);
        guarded("While opening files before their use", [this] { openUnused(); });
        if (sinceReport.elapsedMs() >= reportIntervalMs) {
            reportReopened(sinceReport.elapsedMs());
            sinceReport.restart();
        }
        if (isDue || sincePass.elapsedMs() >= passIntervalMs) {
            // If deleted files stay open, the disk does not get their room back. Queries keep what they use.
            guarded("While releasing unused files", [this] {
                releaseAgentDynamicFileCache();
                clearKeyStoreCache(false);
                live.releaseFaulty([](auto &) { return false; });
            });
            guarded("While closing remote files", [this] { closeExpired(RemoteFiles); });
            guarded("While closing local files", [this] { closeExpired(LocalFiles); });
            sincePass.restart();
        }
    }
    if (traceLevel)
        DBGLOG("Handle closer thread %p exiting", static_cast<void *>(this));
}

void HandleCloser::reportReopened(unsigned elapsedMs)
{
    unsigned reopened = filesReopened;
    uint64_t delay = reopenedDelayNs;
    if (unsigned grown = reopened - reopenedBefore)
        DBGLOG("%u files reopened in last %u seconds (average closed time %llu ms)", grown, elapsedMs / 1000,
               toMs((delay - delayBefore) / grown));
    reopenedBefore = reopened;
    delayBefore = delay;
}

/// Returns references to all parts in use. Release them without the lock, because destroying a part takes it.
std::vector<Owned<CQuirnLazyFileIO>> HandleCloser::getLiveFiles() const
{
    std::vector<Owned<CQuirnLazyFileIO>> all;
    LockScope block(live.crit);
    all.reserve(live.files.count());
    live.files.forEach([&](const char *, CQuirnLazyFileIO *file) {
        if (file->isAliveAndLink())
            all.emplace_back(file);
    });
    return all;
}

void HandleCloser::openUnused()
{
    if (!lazyOpen)
        return;
    for (const Owned<CQuirnLazyFileIO> &file : getLiveFiles()) {
        if (numFilesOpen[LocalFiles] >= maxFilesOpen[LocalFiles] || isStopping())
            return;
        if (!file->isUnused() || !findUniqueSuffix(file->queryFilename()))
            continue;
        try {
            file->checkOpen();
        } catch (IException *e) { // readers of the part get the failure
            Owned<IException> failure(e);
            logException(MCoperatorError, e, "While opening a file before its use");
        }
    }
}

HandleCloser::Candidates HandleCloser::getOpenFiles(SettingLocality kind) const
{
    constexpr uint64_t never = ~uint64_t(0);
    {
        LockScope block(live.crit);
        if (live.files.count() <= maxFilesOpen[kind] && maxFileAgeNS[kind] == never)
            return {};
    }
    const std::vector<Owned<CQuirnLazyFileIO>> all = getLiveFiles();
    Candidates candidates;
    const uint64_t now = nsTick();
    for (const Owned<CQuirnLazyFileIO> &file : all)
        if (file->isOpen() && !file->isCopying() && file->isRemote() == (kind == RemoteFiles) && !file->hasLostName()) {
            uint64_t last = file->getLastAccessed();
            candidates.push_back({Linked(file.get()), now > last ? now - last : 0});
        }
    return candidates;
}

void HandleCloser::closeExpired(SettingLocality kind)
{
    closePending[kind] = false;
    const char *kindName = getKindName(kind);
    Candidates files = getOpenFiles(kind);
    std::sort(files.begin(), files.end(), [](const Candidate &a, const Candidate &b) { return a.idleNs < b.idleNs; });

    const uint64_t maxAge = maxFileAgeNS[kind];
    auto expired =
        std::find_if(files.begin(), files.end(), [&](const Candidate &file) { return file.idleNs > maxAge; });
    if (expired != files.end())
        logOperatorWarning("Closing %u expired %s files", unsigned(files.end() - expired), kindName);
    for (auto old = expired; old != files.end(); ++old) {
        if (doTrace(traceQuirnFiles))
            DBGLOG("Closing inactive %s file %s (last accessed %llu ms ago)", kindName, old->file->queryFilename(),
                   toMs(old->idleNs));
        old->file->close();
    }

    const size_t left = size_t(expired - files.begin()), kept = minFilesOpen[kind];
    if (left <= maxFilesOpen[kind] || left <= kept)
        return;
    logOperatorWarning("Closing LRU %s files, %u files are open, %u will be closed, last accessed %llu ms ago or more",
                       kindName, unsigned(left), unsigned(left - kept), toMs(files[kept].idleNs));
    for (size_t i = kept; i < left; ++i) {
        const Candidate &old = files[i];
        if (old.file->isCopying()) // copying may have begun since
            continue;
        if (doTrace(traceQuirnFiles))
            DBGLOG("Closing %s (last accessed %llu ms ago)", old.file->queryFilename(), toMs(old.idleNs));
        old.file->close();
    }
}
