#pragma once

#include "platform/core/refcount.h"

class IDistributedFile;
class IFile;
class IFileDescriptor;
class ILocalOrDistributedFile;
class IQuirnPilkHelper;
class IUserDescriptor;
class StringArray;

/// Adds what a writing activity knows to the file that it publishes.
class IQuirnPublishCallback
{
public:
    virtual void setFileProperties(IFileDescriptor *descriptor) const = 0;
    virtual uint64_t getRowCount() const = 0;
    virtual IUserDescriptor *queryUserDescriptor() const = 0; // borrowed

protected:
    ~IQuirnPublishCallback() = default;
};

/// The files that a run has written. They are added to the catalogue together, when the run has succeeded. So nobody
/// finds an index together with a wrong version of the file that it was made from. Until then, only the run can see
/// them. If it is released without publishing, the files are removed. Any thread may use it.
class INewFiles : public IInterface
{
public:
    virtual IDistributedFile *find(const char *expandedName) const = 0; // new reference or null
    virtual void publish() = 0; // may throw error 4125: see IQuirnWriteHandler::finish
};
INewFiles *createNewFiles();

/// A logical file that is being written. Its rows go to a new file, which nobody sees until it is finished. A file that
/// has the name already is not changed until then. If the handler is released without finish, nothing remains. Only one
/// thread may use it.
class IQuirnWriteHandler : public IInterface
{
public:
    virtual IFile *queryFile() const = 0; // borrowed; the file for the rows
    /// Publishes the file, which has to be closed, or removes it if `success` is false. `activity` may be null. Throws
    /// error 4125 if another file has taken the name in the meantime. If the cluster store cannot be reached, it throws
    /// an error, too, but keeps the rows.
    virtual void finish(bool success, const IQuirnPublishCallback *activity) = 0;
    virtual void getClusters(StringArray &clusters) const = 0; // appends
    /// Publishes the file together with `others`. Call it before finish. Persists are published at once, because other
    /// runs wait for them.
    virtual void publishWith(INewFiles *others) = 0; // links it
};

/// Throws if a file that already exists cannot be written with these options.
void checkReplaces(const char *name, bool overwrite, bool extend);

/// Returns a new handler, which takes ownership of `dFile`. `clusters` says where the file has to be. A file of the
/// catalogue is written on one of their nodes. If `overwrite` is set, it may replace another file.
IQuirnWriteHandler *createQuirnWriteHandler(IQuirnPilkHelper *pilkHelper, ILocalOrDistributedFile *dFile,
                                            const StringArray &clusters, bool overwrite);
