#pragma once

#include "platform/core/refcount.h"

class IDistributedFile;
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

/// The files that a run has written. They enter the catalogue together once the run has ended well, so that nobody
/// finds an index beside another version of the file that it was made from. Until then only the run sees them, and
/// released unpublished they go. Any thread.
class INewFiles : public IInterface
{
public:
    virtual IDistributedFile *find(const char *expandedName) const = 0; // new reference, or null
    virtual void publish() = 0;                                         // 4125 as for finish
};
INewFiles *createNewFiles();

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
    /// Before finish: the file is published with those. Values that other runs wait for (persists) do not wait.
    virtual void publishWith(INewFiles *others) = 0; // links
};

/// New; takes `dFile` over. `clusters`: where the file is to be; a file of the catalogue is written on one of their
/// nodes. `overwrite`: it may take the place of another.
IQuirnWriteHandler *createQuirnWriteHandler(IQuirnPilkHelper *pilkHelper, ILocalOrDistributedFile *dFile,
                                            const StringArray &clusters, bool overwrite);
