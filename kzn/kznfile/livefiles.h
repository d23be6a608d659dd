#pragma once

#include "kzn/kznfile/lazyfile.h"
#include "platform/core/containers.h"

#include <vector>

/// The parts in use by their local names, without references. A part leaves when it is destroyed, which takes the
/// lock.
struct LiveFiles
{
    mutable CriticalSection crit;
    CopyMapStringToMyClass<CQuirnLazyFileIO> files GUARDED_BY(crit);

    /// Parts whose copies on this machine are faulty stay here while they are used, also by queries that look them up
    /// in each run.
    mutable Mutex faultyLock;
    std::vector<Owned<CQuirnLazyFileIO>> faulty GUARDED_BY(faultyLock);
    /// Releases those for which `isOver` returns true, and those that nobody else uses. Returns true if there are
    /// others.
    template <class IsOver> bool releaseFaulty(IsOver isOver)
    {
        LockScope turn(releasing);
        std::vector<Owned<CQuirnLazyFileIO>> all;
        {
            LockScope block(faultyLock);
            all.swap(faulty);
        }
        std::erase_if(all, [&](const auto &file) { return !file->IsShared() || isOver(*file); });
        LockScope block(faultyLock);
        for (Owned<CQuirnLazyFileIO> &file : all)
            faulty.push_back(std::move(file));
        return !faulty.empty();
    }

private:
    Mutex releasing; // held while `faulty` lacks those that are being examined
};
