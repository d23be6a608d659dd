#pragma once

#include "kzn/kznfile/cachethread.h"
#include "kzn/kznfile/lazyfile.h"
#include "platform/core/containers.h"

/// Copies remote parts to the local disk, at once or one after another in the background.
class FileCopier final : public CacheThread, private ICopyFileProgress
{
public:
    FileCopier() : CacheThread("CQuirnFileCache-BackgroundCopyThread") {}
    ~FileCopier() { stop(); }

    /// Adds a part to copy in the background. Parts that this node serves first (replication level 0) are copied first,
    /// beginning with the one that was added last.
    /// Borrowed: the part calls forget before it is destroyed.
    void enqueue(CQuirnLazyFileIO *file, unsigned replicationLevel);
    void forget(const CQuirnLazyFileIO *file);
    unsigned length() const;

    /// Returns when the part is local, or when there is no room for it. `what` is the word for the copy in the log.
    void copy(CQuirnLazyFileIO &file, const char *what);

private:
    void run() override;
    CFPmode onProgress(offset_t, offset_t) override { return isStopping() ? CFPcancel : CFPcontinue; }
    Owned<CQuirnLazyFileIO> takeNext();
    void copyInBackground(CQuirnLazyFileIO &file);
    void noteDone();
    void copyData(IFile &source, CQuirnLazyFileIO &file, const char *what);

    mutable Mutex crit;
    UnownedArrayOf<CQuirnLazyFileIO> todo GUARDED_BY(crit); // the last one is copied next
    bool reportedFilesToCopy GUARDED_BY(crit) = false; // set until it was reported that there are no more files to copy
};
