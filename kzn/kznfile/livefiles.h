#pragma once

#include "kzn/kznfile/lazyfile.h"
#include "platform/core/containers.h"

#include <set>

/// The parts in use by their local names, without references. A part leaves when it is destroyed, which takes the
/// lock.
struct LiveFiles
{
    mutable CriticalSection crit;
    CopyMapStringToMyClass<CQuirnLazyFileIO> files GUARDED_BY(crit);
    std::set<CQuirnLazyFileIO *> followers GUARDED_BY(crit); // includes parts whose names other parts have now
};
