// Files of the cluster store's catalogue, and where copies of files came from.
#pragma once

#include "kzn/kznpilk/pilkhelper.h"

class IFileDescriptor;

/// Keeps the descriptor for the time without the store. Null: there is no such file.
void keepDescriptor(const char *logicalName, IFileDescriptor *fdesc);
bool isRestrictedFile(const IPropertyTree &properties);

/// A copy says in its properties where it was copied from: remote storage ("@cloneRemote") or another cluster's store
/// ("@cloneFrom"). New, or null.
IFileDescriptor *findCloneSource(IQuirnPilkHelper &pilk, const char *lfn, IFileDescriptor &fdesc, bool cacheIt,
                                 bool isPrivilegedUser);
