#pragma once

#include "kzn/kznfile/cachethread.h"
#include "kzn/kznfile/lazyfile.h"
#include "platform/core/containers.h"

#include <set>
#include <string>

/// Copies remote parts to the local disk: in the background, one after another, or at once.
class FileCopier final : public CacheThread
{
public:
    FileCopier() : CacheThread("CQuirnFileCache-BackgroundCopyThread") {}
    ~FileCopier() { stop(); }

    /// Parts that this node serves first (replication level 0) are copied first, the latest of them before all.
    void enqueue(CQuirnLazyFileIO *file, unsigned replicationLevel); // borrowed: it calls forget before it goes
    void forget(const CQuirnLazyFileIO *file);
    unsigned length() const;

    /// Returns when the part is local, or when there is no room for it. `what`: the word for it in the log.
    void copy(CQuirnLazyFileIO &file, const char *what);

private:
    void run() override;
    class Progress;
    Owned<CQuirnLazyFileIO> takeNext();
    void copyInBackground(CQuirnLazyFileIO &file);
    void noteDone();
    bool copyData(IFile &source, CQuirnLazyFileIO &file, const char *what);
    void copyToTarget(CQuirnLazyFileIO &file, const char *what);

    mutable Mutex crit;
    UnownedArrayOf<CQuirnLazyFileIO> todo GUARDED_BY(crit); // the last is the next
    bool reportedFilesToCopy GUARDED_BY(crit) = false;      // and not yet that there are no more

    Mutex targetLock;
    Condition targetFree;
    std::set<std::string> targets GUARDED_BY(targetLock); // where copies are being made
};
