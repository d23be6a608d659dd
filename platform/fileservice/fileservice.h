#pragma once

// Finds files by name: those of the catalogue, and files at plain paths of this machine.

#include "platform/store/catalogue.h"

/// Does the same as the lookup of the catalogue. But if this process uses no cluster store, or if the name is not
/// valid, the file does not exist, and this returns null.
IDistributedFile *lookupDistributedFile(const CDfsLogicalFileName &name, AccessMode mode, bool isPrivilegedUser);
IDistributedFile *lookupDistributedFile(const char *name, AccessMode mode, bool isPrivilegedUser);

/// An existing file, or the place for one that is about to be written.
class ILocalOrDistributedFile : public IInterface
{
public:
    virtual const char *queryName() const = 0;
    virtual IDistributedFile *queryDistributedFile() = 0; // null: the file is not in the catalogue
    virtual bool isExternal() const = 0; // the file belongs to this machine only, and is never published
    [[nodiscard]] virtual IFile *getPartFile(unsigned part, unsigned copy = 0) = 0; // a new reference
    virtual RemoteFilename &getPartFilename(RemoteFilename &out, unsigned part, unsigned copy = 0) = 0;
    /// Appends the directory and the mask, and returns `dir`.
    virtual StringBuffer &getDirectoryAndMask(StringBuffer &dir, StringBuffer &mask) = 0;
};

/// Returns null if the name is not valid, or if a file to read does not exist. A name with "::" is always a logical
/// name. With `onlyDistributed`, all names are logical, so that no name can lead to an arbitrary path. Otherwise, other
/// names are paths, and the caller has to check them. `clusters` may be null. A new file is stored on the plane of the
/// first cluster.
ILocalOrDistributedFile *createLocalOrDistributedFile(const char *name, bool onlyLocal, bool onlyDistributed,
                                                      AccessMode mode, bool isPrivilegedUser,
                                                      const StringArray *clusters);
