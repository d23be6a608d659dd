#pragma once

// Files by name: those of the catalogue, and plain paths of this machine.

#include "platform/store/catalogue.h"

/// As the catalogue's lookup, but without a cluster store, or for a name that is not valid, there is no such file:
/// null.
IDistributedFile *lookupDistributedFile(const CDfsLogicalFileName &name, IUserDescriptor *user, AccessMode mode,
                                        bool hold, bool lockSuperOwner, IDistributedFileTransaction *transaction,
                                        bool isPrivilegedUser, unsigned timeoutMs);
IDistributedFile *lookupDistributedFile(const char *name, IUserDescriptor *user, AccessMode mode, bool hold,
                                        bool lockSuperOwner, IDistributedFileTransaction *transaction,
                                        bool isPrivilegedUser, unsigned timeoutMs);

/// A file that was found, or the place of one that is about to be written.
class ILocalOrDistributedFile : public IInterface
{
public:
    virtual const char *queryName() const = 0;
    virtual IDistributedFile *queryDistributedFile() = 0; // null outside the catalogue
    virtual bool isExternal() const = 0;                  // belongs to this machine alone: never published
    [[nodiscard]] virtual IFile *getPartFile(unsigned part, unsigned copy = 0) = 0; // new reference
    virtual RemoteFilename &getPartFilename(RemoteFilename &out, unsigned part, unsigned copy = 0) = 0;
    /// Appends both and returns `dir`.
    virtual StringBuffer &getDirectoryAndMask(StringBuffer &dir, StringBuffer &mask) = 0;
};

/// Null: the name is not valid, or a file to read does not exist. A name with "::" is always a logical one, and with
/// `onlyDistributed` any name is: then no name can reach a path of its own choice. Other names are paths as they stand,
/// which the caller confines. `clusters` (may be null): a new file goes to the plane of the first.
ILocalOrDistributedFile *createLocalOrDistributedFile(const char *name, IUserDescriptor *user, bool onlyLocal,
                                                      bool onlyDistributed, AccessMode mode, bool isPrivilegedUser,
                                                      const StringArray *clusters);
