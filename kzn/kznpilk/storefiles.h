// Files in the cluster store's catalogue, and the sources of copied files.
#pragma once

#include "kzn/kznpilk/pilkhelper.h"

class IFileDescriptor;

/// Keeps an answer of the store for times without it. Null: there is no such file.
void keepAnswer(const char *logicalName, IDistributedFile *file);
/// Returns the answer that was last kept, in the same form as the helper's resolveCachedLFN.
IDistributedFile *findKeptAnswer(const char *logicalName, bool isPrivilegedUser);
[[noreturn]] void throwCannotLookUp(const char *logicalName);

/// Returns the source of a copy: new, or null. The properties of a copy say where it was copied from: remote storage
/// ("@cloneRemote") or another cluster's store ("@cloneFrom").
IFileDescriptor *findCloneSource(IQuirnPilkHelper &pilk, const char *lfn, IFileDescriptor &fdesc, bool cacheIt,
                                 bool isPrivilegedUser);
