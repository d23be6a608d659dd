#pragma once

#include "kzn/kznfile/lazyfile.h"
#include "platform/core/containers.h"

#include <set>

/// The parts in use by their local names, without references: a part leaves when it goes. Releasing one takes the lock.
struct LiveFiles
{
    mutable CriticalSection crit;
    CopyMapStringToMyClass<CQuirnLazyFileIO> files GUARDED_BY(crit);
    std::set<CQuirnLazyFileIO *> followers GUARDED_BY(crit); // also those that have lost their names to others
};
