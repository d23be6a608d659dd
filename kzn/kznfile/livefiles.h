#pragma once

#include "kzn/kznfile/lazyfile.h"
#include "platform/core/containers.h"

/// The parts in use by their local names, without references: a part leaves when it goes. Releasing one takes the lock.
struct LiveFiles
{
    mutable CriticalSection crit;
    CopyMapStringToMyClass<CQuirnLazyFileIO> files GUARDED_BY(crit);
};
