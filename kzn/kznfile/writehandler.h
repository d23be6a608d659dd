#pragma once

#include "platform/core/refcount.h"

class IFile;
class ILocalOrDistributedFile;
class IQuirnPilkHelper;
class StringArray;

/// New; takes `dFile` over. Fails: this build cannot write logical files yet.
class IQuirnWriteHandler;
IQuirnWriteHandler *createQuirnWriteHandler(IQuirnPilkHelper *pilkHelper, ILocalOrDistributedFile *dFile,
                                            const StringArray &clusters);
