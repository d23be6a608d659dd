#pragma once

#include "kzn/kznfile/cachethread.h"
#include "kzn/kznfile/lazyfile.h"
#include "platform/core/containers.h"

/// Copies remote parts to the local disk: in the background, one after another, or at once.
class FileCopier final : public CacheThread, private ICopyFileProgress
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
    CFPmode onProgress(offset_t, offset_t) override { return isStopping() ? CFPcancel : CFPcontinue; }
    Owned<CQuirnLazyFileIO> takeNext();
    void copyInBackground(CQuirnLazyFileIO &file);
    void noteDone();
    void copyData(IFile &source, IFile &target, const char *what);

    mutable CriticalSection crit;
    UnownedArrayOf<CQuirnLazyFileIO> todo GUARDED_BY(crit); // the last is the next
    bool reportedFilesToCopy GUARDED_BY(crit) = false;      // and not yet that there are no more
};
