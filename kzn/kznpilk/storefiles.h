// Files in the cluster store's catalogue, and the sources of copied files.
#pragma once

#include "kzn/kznpilk/pilkhelper.h"

class IFileDescriptor;

/// Keeps the descriptor for times without the store. Null: there is no such file.
void keepDescriptor(const char *logicalName, IFileDescriptor *fdesc);
bool isRestrictedFile(const IPropertyTree &properties);

/// Returns the source of a copy: new, or null. The properties of a copy say where it was copied from: remote storage
/// ("@cloneRemote") or another cluster's store ("@cloneFrom").
IFileDescriptor *findCloneSource(IQuirnPilkHelper &pilk, const char *lfn, IFileDescriptor &fdesc, bool cacheIt,
                                 bool isPrivilegedUser);
