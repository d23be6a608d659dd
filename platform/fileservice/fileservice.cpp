/*
 * Turns a name into a file object, for reading or for writing. createLocalOrDistributedFile first
 * tells plain paths from logical names. For a logical name it asks the catalogue, and then derives
 * a path on this machine from the name. A file that is read through the catalogue comes back as a
 * CatalogueFile, anything else as a SinglePartFile, which may carry the catalogue entry that
 * belongs to it.
 */
#include "platform/fileservice/fileservice.h"
#include "platform/io/file.h"
#include "platform/store/planes.h"

IDistributedFile *lookupDistributedFile(const CDfsLogicalFileName &name, AccessMode mode, bool isPrivilegedUser)
{
    // Both tests come before the directory is touched, so a process without a cluster store gets
    // null and not a failed lookup.
    if (!name.isValid() || !usesClusterStore())
        return nullptr;
    return queryDistributedFileDirectory().lookup(name, mode, isPrivilegedUser);
}

IDistributedFile *lookupDistributedFile(const char *name, AccessMode mode, bool isPrivilegedUser)
{
    CDfsLogicalFileName logical;
    if (!logical.setChecked(name))
        return nullptr;
    return lookupDistributedFile(logical, mode, isPrivilegedUser);
}

namespace {

bool isWriting(AccessMode mode) { return unsigned(mode) & unsigned(AccessMode::write); }

void splitPath(const char *path, StringBuffer &dir, StringBuffer &mask)
{
    // Each buffer is passed twice, so that the four pieces of the path are gathered in two texts.
    splitFilename(path, &dir, &dir, &mask, &mask);
}

/// A file with a single part at a path on this machine, which is about to be written.
class SinglePartFile final : public CInterfaceOf<ILocalOrDistributedFile>
{
public:
    // Takes over the caller's reference to `taken`. Null means that the file has no catalogue
    // entry.
    SinglePartFile(const char *name, const char *path, const char *mask, bool external, IDistributedFile *taken)
        : name(name), path(path), mask(mask), external(external), file(taken)
    {
    }
    const char *queryName() const override { return name.get(); }
    IDistributedFile *queryDistributedFile() override { return file.get(); }
    bool isExternal() const override { return external; }
    IFile *getPartFile(unsigned part, unsigned copy) override
    {
        RemoteFilename where;
        return createFileObject(getPartFilename(where, part, copy));
    }
    RemoteFilename &getPartFilename(RemoteFilename &out, unsigned part, unsigned copy) override
    {
        // There is one part with one copy, so any other number is a mistake of the caller.
        REQUIRE(part == 0 && copy == 0);
        out.set(path.get());
        return out;
    }
    StringBuffer &getDirectoryAndMask(StringBuffer &dir, StringBuffer &out) override
    {
        StringBuffer fileName;
        splitPath(path.get(), dir, fileName);
        out.append(mask.isEmpty() ? fileName.text() : mask.get());
        return dir;
    }

private:
    const StringAttr name, path, mask; // without a mask, the path's own name is used
    const bool external;
    const Owned<IDistributedFile> file;
};

/// A file of the catalogue. Its parts are where its descriptor says.
class CatalogueFile final : public CInterfaceOf<ILocalOrDistributedFile>
{
public:
    // Takes over the reference. The descriptor is fetched once, so all locations come from the
    // same one as long as this object lives.
    explicit CatalogueFile(IDistributedFile *taken) : file(taken), descriptor(taken->getDescriptor()) {}

    const char *queryName() const override { return file->queryName(); }
    IDistributedFile *queryDistributedFile() override { return file.get(); }
    bool isExternal() const override { return false; }
    IFile *getPartFile(unsigned part, unsigned copy) override
    {
        RemoteFilename where;
        return createFileObject(getPartFilename(where, part, copy));
    }
    RemoteFilename &getPartFilename(RemoteFilename &out, unsigned part, unsigned copy) override
    {
        IPartDescriptor *found = descriptor->queryPartAt(part);
        // The part is tested for null first, because the number of copies can only be asked of a
        // part that exists.
        REQUIRE(found && copy < found->countCopies());
        return found->locateCopy(copy, out);
    }
    StringBuffer &getDirectoryAndMask(StringBuffer &dir, StringBuffer &mask) override
    {
        StringBuffer path;
        IPartDescriptor *first = descriptor->queryPartAt(0);
        REQUIRE(first);
        // The first copy of the first part stands for the whole file.
        splitPath(first->getLocalPath(path, 0).text(), dir, mask);
        return dir;
    }

private:
    const Owned<IDistributedFile> file;
    const Owned<IFileDescriptor> descriptor;
};

ILocalOrDistributedFile *findPath(const char *path, AccessMode mode)
{
    // Only a reader needs the file to exist. For a writer, the path is accepted as it is.
    if (!isWriting(mode) && !Owned<IFile>(createFileObject(path))->exists())
        return nullptr;
    return new SinglePartFile(path, path, nullptr, true, nullptr);
}

/// Returns the directory of the first cluster's plane. Returns false if the cluster is not a plane.
bool getPlaneDirectory(const StringArray *clusters, StringBuffer &out)
{
    if (!clusters || !clusters->length())
        return false;
    Owned<IPropertyTree> plane(getStoragePlane(clusters->item(0)));
    return plane && plane->readText("@directory", out);
}

/// Creates a new entry, which is not in the catalogue until it is published.
IDistributedFile *createEntry(const char *name, const char *path, const char *mask)
{
    // Only the directory is taken from the path. The descriptor gets the mask in place of the file
    // name, so `fileName` is dropped.
    StringBuffer dir, fileName;
    splitPath(path, dir, fileName);
    Owned<IFileDescriptor> descriptor(createFileDescriptor());
    descriptor->setLogicalName(name);
    descriptor->setPartCount(1);
    descriptor->setDirectory(dir.text());
    descriptor->setMask(mask);
    return queryDistributedFileDirectory().createFile(descriptor.get());
}

} // namespace

ILocalOrDistributedFile *createLocalOrDistributedFile(const char *name, bool onlyLocal, bool onlyDistributed,
                                                      AccessMode mode, bool isPrivilegedUser,
                                                      const StringArray *clusters)
{
    if (!name || !*name)
        return nullptr;
    // A name with "::" goes on even with `onlyLocal`. It is then a logical name for which the
    // catalogue is not asked.
    if (!onlyDistributed && !strstr(name, "::"))
        return findPath(name, mode);
    CDfsLogicalFileName logical;
    if (!logical.setChecked(name) || logical.namesOtherStore() || logical.namesRemoteStorage())
        return nullptr;

    Owned<IDistributedFile> known;
    if (!onlyLocal)
        known.take(lookupDistributedFile(logical, mode, isPrivilegedUser));
    // A writer does not get the known parts. It goes on to a newly derived path and takes the
    // known entry along.
    if (known && !isWriting(mode))
        return new CatalogueFile(known.detach());

    StringBuffer planeDirectory, path, mask;
    // `baseDir` points into `planeDirectory`, which therefore has to stay unchanged until the path
    // is made.
    const char *baseDir = getPlaneDirectory(clusters, planeDirectory) ? planeDirectory.text() : nullptr;
    bool isLogical;
    if (!makeSinglePhysicalPartName(logical.get(), path, false, isLogical, baseDir))
        return nullptr;
    // A reader gets here only if the catalogue gave nothing. A file that merely lies at the
    // derived path counts as existing only with `onlyLocal`.
    if (!isWriting(mode) && !(onlyLocal && Owned<IFile>(createFileObject(path.text()))->exists()))
        return nullptr;
    logical.getPartMask(mask, 1);
    // Without `onlyLocal`, only writers are left here. If there is no session, `known` stays null.
    if (!known && !onlyLocal && querySessionManager().queryOwnSession())
        known.take(createEntry(logical.get(), path.text(), mask.text()));
    // If the store is only unavailable, the file is not external. Publishing then fails, so that nobody believes the
    // file was written.
    return new SinglePartFile(logical.get(), path.text(), mask.text(), onlyLocal, known.detach());
}
