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

/// One logical file while it is written. Its rows go to a new file, which nobody sees before it is finished; what had
/// the name until then stays whole. Released without finish, it leaves nothing behind. For one thread.
class IQuirnWriteHandler : public IInterface
{
public:
    virtual IFile *queryFile() const = 0; // borrowed; where the rows go
    /// Publishes the file, which must be closed, or removes it. `activity` may be null. 4125: another file has taken
    /// the name meanwhile. When the cluster store cannot be reached that is an error, too, and the rows are kept.
    virtual void finish(bool success, const IQuirnPublishCallback *activity) = 0;
    virtual void getClusters(StringArray &clusters) const = 0; // appends
};

/// New; takes `dFile` over. `clusters`: where the file is to be; a file of the catalogue is written on one of their
/// nodes. `overwrite`: it may take the place of another.
IQuirnWriteHandler *createQuirnWriteHandler(IQuirnPilkHelper *pilkHelper, ILocalOrDistributedFile *dFile,
                                            const StringArray &clusters, bool overwrite);
