#pragma once

#include "platform/core/refcount.h"

class IFile;
class IFileDescriptor;
class ILocalOrDistributedFile;
class IQuirnPilkHelper;
class IUserDescriptor;
class StringArray;

/// What a writing activity adds to the file that it publishes.
class IQuirnPublishCallback
{
public:
    virtual void setFileProperties(IFileDescriptor *descriptor) const = 0;
    virtual IUserDescriptor *queryUserDescriptor() const = 0; // borrowed

protected:
    ~IQuirnPublishCallback() = default;
};

/// One logical file while it is written. For one thread.
class IQuirnWriteHandler : public IInterface
{
public:
    virtual IFile *queryFile() const = 0; // borrowed; where the rows go
    /// Publishes the file, or removes it. `activity` may be null.
    virtual void finish(bool success, const IQuirnPublishCallback *activity) = 0;
    virtual void getClusters(StringArray &clusters) const = 0; // appends
};

/// New; takes `dFile` over. Fails: this build cannot write logical files yet.
IQuirnWriteHandler *createQuirnWriteHandler(IQuirnPilkHelper *pilkHelper, ILocalOrDistributedFile *dFile,
                                            const StringArray &clusters);
