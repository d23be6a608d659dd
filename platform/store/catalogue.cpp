// The catalogue has an entry for each file, "Files/File[@name='...']" or "Files/SuperFile[@name='...']". The time of
// the last read is in an entry of its own, so that reading a file neither changes its entry nor wakes its subscribers.
// New files, which are not published yet, have the entry "NewFiles/File[@name='...']".

#include "platform/store/catalogue.h"
#include "platform/core/error.h"
#include "platform/io/file.h"
#include "platform/observe/log.h"
#include "platform/store/client.h"
#include "platform/store/copiedfolder.h"
#include "platform/store/dyingparts.h"
#include "platform/store/storepath.h"
#include "platform/store/storeplace.h"
#include "platform/store/update.h"
#include "platform/tree/config.h"
#include <ctime>
#include <deque>
#include <filesystem>
#include <optional>

namespace {

// A plain file and a superfile of the same name have different paths, so one store entry cannot
// tell whether a name is free. Publishing therefore looks at both.
std::string fileEntry(const char *name) { return collectionEntry("Files/File", name); }
std::string superFileEntry(const char *name) { return collectionEntry("Files/SuperFile", name); }
std::string accessEntry(const char *name) { return collectionEntry("FileAccess/File", name); }
std::string newFileEntry(const char *name) { return collectionEntry("NewFiles/File", name); }

/// What the files of this process are made from, if it does not publish them. It is set before there are other threads.
std::optional<std::string> noteOfNewFiles;

StringBuffer &appendNow(StringBuffer &out)
{
    CDateTime now;
    now.set(time(nullptr));
    return now.getText(out);
}

// The name is kept beside the entry because the entry may be under "NewFiles" or belong to a
// superfile, while the access entry is made from the bare name.
struct Removal
{
    std::string name, entry;
    Owned<IFileDescriptor> parts; // null: this is a superfile
};

// Takes over the tree. If the store is not for many machines, the descriptor is told to prefer the
// copy of this machine.
Owned<IFileDescriptor> createDescriptor(const IStoreBackend &store, IPropertyTree *taken)
{
    Owned<IFileDescriptor> file(createFileDescriptor(taken));
    if (!store.isForManyMachines())
        preferOwnCopy(*file);
    return file;
}

// Removes all names first, in one change. A part without a name only wastes space, but a name without its parts is a
// broken file.
void removeFiles(const std::vector<Removal> &files)
{
    // The writes below point into these strings. The list has to be complete before the first
    // pointer is taken, because a growing vector moves its strings. Hence the separate loops: two
    // files give four entries here, and then four writes before those of the parts.
    std::vector<std::string> entries;
    std::vector<DyingParts> dying;
    for (const Removal &file : files) {
        entries.push_back(file.entry);
        entries.push_back(accessEntry(file.name.c_str()));
        if (file.parts)
            dying.emplace_back(*file.parts);
    }
    std::vector<StoreWrite> writes;
    // No bytes means that the entry is removed, and -1 stands where publishing gives the version
    // that it has read. A removal does not depend on what was read before.
    for (const std::string &entry : entries)
        writes.push_back({entry.c_str(), -1, nullptr});
    for (const DyingParts &parts : dying)
        parts.addWrites(writes);
    getStoreBackend()->write(writes.data(), unsigned(writes.size()));
    // This comes after the write. If the write throws, the loop is not reached and the names are
    // not left without their parts.
    for (DyingParts &parts : dying)
        parts.remove();
}

/// Removes the folders of the file's scopes, such as "towns" for "towns::by_name", if nothing else is in them.
void removeEmptyFolders(std::string_view name, IFileDescriptor &file)
{
    // Counts the separators, not the scopes with the last name: "towns::by_name" gives 1 and
    // "a::b::c" gives 2. This is the number of folders that may go for each part.
    size_t numScopes = 0;
    for (size_t at = 0; (at = name.find("::", at)) != name.npos; at += 2)
        ++numScopes;
    for (unsigned i = 0; i < file.countParts(); ++i) {
        StringBuffer path;
        std::filesystem::path folder = file.queryPartAt(i)->getLocalPath(path, 0).text();
        // Goes upwards from the part. rmdir fails for a folder that still has something in it,
        // which ends the loop. The count protects the base directory: with one scope,
        // "/data/towns/x" can lose "/data/towns", but "/data" is not tried even if it is empty.
        if (isInOwnFolder(path.text()))
            for (size_t left = numScopes; left && rmdir((folder = folder.parent_path()).c_str()) == 0;)
                --left;
    }
}

// Collects the removals of files that were looked up with this transaction, and carries them out
// in one change on commit. Publishing does not go through it. The lock protects the flag and the
// list, and is not held during the write to the store.
class FileTransaction final : public CInterfaceOf<IDistributedFileTransaction>
{
public:
    void start() override
    {
        // Starting again while it is started keeps the removals collected so far.
        LockScope block(lock);
        started = true;
    }
    void commit() override
    {
        // The list is taken out before the write, so if the write throws, the transaction is over
        // and a second commit does not repeat it. Without a start, the list is empty and nothing
        // is written.
        std::vector<Removal> due = finish();
        if (!due.empty())
            removeFiles(due);
    }
    void cancel() override { finish(); }
    /// Returns false if the transaction has not started. The caller then has to remove the file at once.
    bool add(Removal &removal)
    {
        // The removal is moved from only if this returns true. After false, the caller still has
        // it intact and can carry it out.
        LockScope block(lock);
        if (started)
            removals.push_back(std::move(removal));
        return started;
    }

private:
    std::vector<Removal> finish()
    {
        // The flag and the list change under the same lock. Otherwise a removal could be added
        // after the list was taken, and would neither be carried out nor reported to its caller.
        LockScope block(lock);
        started = false;
        return std::exchange(removals, {});
    }

    Mutex lock;
    bool started GUARDED_BY(lock) = false;
    std::vector<Removal> removals GUARDED_BY(lock);
};

// Waits until the file's entry is free, and locks it.
Owned<IRemoteConnection> lockFile(const char *path, unsigned timeoutMs)
{
    // A timeout of 0 does not mean "do not wait" but waits without limit.
    return Owned<IRemoteConnection>(querySDS().connect(path, 0, StoreModeWrite, timeoutMs ? timeoutMs : WAIT_FOREVER));
}

// The common part of plain files and superfiles.
template <class I> class CatalogueFile : public CInterfaceOf<I>
{
public:
    CatalogueFile(const char *name, FileTransaction *transaction) : name(name), transaction(transaction) {}

    const char *queryName() override { return name.c_str(); }
    bool getTime(CDateTime &out) override
    {
        // If the attribute gives no time, the result is false. SuperFile::getTime relies on this
        // to go on to its members.
        if (!out.setText(this->queryProperties().queryAttribute("@modified")))
            return false;
        out.dropFraction();
        return true;
    }
    bool isRestrictedAccess() override
    {
        const IPropertyTree &properties = this->queryProperties();
        // The element has to be looked for first, because the default of readBool is true: without
        // this test, a file without the element would count as restricted.
        return properties.queryChildNamed("restricted") && properties.readBool("restricted", true);
    }

protected:
    // Shared by both kinds of files; the caller chooses the entry. With a started transaction, the
    // removal is only noted here, and the entry is locked until this returns, not until the
    // commit.
    void remove(const std::string &entry, IFileDescriptor *parts, unsigned timeoutMs)
    {
        Owned<IRemoteConnection> lock = lockFile(entry.c_str(), timeoutMs);
        // The removal gets its own reference to the parts, since it can outlive this file object
        // when a transaction keeps it.
        Removal removal{name, entry, Owned<IFileDescriptor>(linked(parts))};
        if (transaction && transaction->add(removal))
            return;
        std::vector<Removal> now;
        now.push_back(std::move(removal));
        removeFiles(now);
    }

    std::string name;
    // Keeps the transaction alive as long as the file. Null means that removals take effect at
    // once.
    Linked<FileTransaction> transaction;
};

// A file with parts of its own, described by its descriptor, whose properties are also what is
// stored in the catalogue. With isNew, its entry is under "NewFiles", and removing it leaves a
// published file of the same name alone.
class PlainFile final : public CatalogueFile<IDistributedFile>
{
public:
    PlainFile(const char *name, IFileDescriptor *desc, FileTransaction *transaction, bool isNew = false)
        : CatalogueFile(name, transaction), desc(desc), isNew(isNew)
    {
    }

    IPropertyTree &queryProperties() override { return desc->queryProperties(); }
    bool getChecksum(unsigned &out) override
    {
        // Without a checksum of the whole file, that of the part can stand in only if there is a
        // single part. With several parts the result is false, as their checksums are not combined
        // here.
        if (!queryProperties().queryAttribute("@fileCrc"))
            return desc->countParts() == 1 && desc->queryPartAt(0)->getCrc(out);
        // Read with 64 bits, so that values above 2147483647 fit. A value stored as -1 becomes
        // 4294967295.
        out = unsigned(queryProperties().readInt64("@fileCrc"));
        return true;
    }
    IFileDescriptor *getDescriptor(const char *cluster) override;
    IDistributedSuperFile *queryAsSuperFile() override { return nullptr; }
    void prepare(const char *logicalName, IUserDescriptor *user) override;
    void publishAs(const char *logicalName, bool overwrite) override
    {
        // This has to come first, because publishing takes the name and the properties from the
        // file as they are then. Without a user, an owner that is already set stays.
        prepare(logicalName, nullptr);
        publishTogether({{this, overwrite}});
    }
    void removeFromCatalogue(unsigned timeoutMs) override
    {
        remove(isNew ? newFileEntry(name.c_str()) : fileEntry(name.c_str()), desc.get(), timeoutMs);
    }

private:
    Linked<IFileDescriptor> desc;
    const bool isNew;
};

// If a file is on several clusters, this describes it as it is on one of them.
IFileDescriptor *PlainFile::getDescriptor(const char *cluster)
{
    // The whole descriptor is returned, with a new reference, if there is nothing to choose or the
    // file is not on this cluster. For a file on "a" and "b", asking for "b" goes on below, but
    // asking for "c" ends here.
    if (!cluster || !*cluster || desc->countClusters() < 2 || !queryProperties().findChild("Cluster", "@name", cluster))
        return desc.getLink();
    // Works on a copy, because the clusters are removed from the tree and this file must keep all
    // of them.
    Owned<IPropertyTree> tree(copyPTree(&queryProperties()));
    for (IPropertyTree &other : eachMatch(*tree, "Cluster")) {
        const char *label = other.queryAttribute("@name");
        // Clusters without a name are removed too.
        if (!label || strcmp(label, cluster) != 0)
            tree->removeChild(&other);
    }
    return createFileDescriptor(tree.detach());
}

/// Returns the plain file that has the entry now, and its version. Returns null and 0 if there is none.
Owned<IFileDescriptor> readFile(IStoreBackend &store, const std::string &entry, uint64_t &version)
{
    MemoryBuffer bytes;
    version = 0;
    if (!store.read(entry.c_str(), bytes, version))
        return {};
    // An entry without bytes counts as no file, although it was found.
    return bytes.length() ? createDescriptor(store, deserializePTree(bytes)) : Owned<IFileDescriptor>();
}

void PlainFile::prepare(const char *logicalName, IUserDescriptor *user)
{
    CDfsLogicalFileName logical;
    // Only names of files in this store can be published. Nothing has been changed yet when this
    // throws.
    if (!logical.setChecked(logicalName) || logical.namesOtherStore() || logical.namesRemoteStorage())
        throwErrorf(4123, "Logical name %s invalid", logicalName ? logicalName : "");
    IPropertyTree &properties = queryProperties();
    if (!properties.queryAttribute("@directory") || !properties.queryAttribute("@partmask")) {
        // The parts stay at the paths that follow from the old name. Only a file without a name takes the new one.
        const char *before = properties.queryAttribute("@name");
        // This must happen before the new name is set below, as getLocalPath would then follow
        // from the new name. Parts that have a path already keep it.
        if (before && strcmp(before, logical.get()) != 0)
            for (unsigned i = 0; i < desc->countParts(); ++i) {
                IPropertyTree &part = desc->queryPartAt(i)->queryProperties();
                StringBuffer path;
                if (!part.queryAttribute("@path"))
                    part.setAttribute("@path", desc->queryPartAt(i)->getLocalPath(path, 0).text());
            }
    }
    desc->setLogicalName(logical.get());
    StringBuffer now;
    // A time that is already there is kept, so a file can be published without looking newer than
    // its data.
    if (!properties.queryAttribute("@modified"))
        properties.setAttribute("@modified", appendNow(now).text());
    if (user && *user->queryUserName())
        properties.setAttribute("@owner", user->queryUserName());

    // Kept in step with the properties, because the entries for publishing and removing are made
    // from this copy.
    name = logical.get();
}

/// A file that is about to be added to the catalogue, or to the files that are not published yet.
struct NewEntry
{
    // With isNew, noteOfNewFiles must have a value. The note is set before the properties are
    // turned into bytes, so it is in the entry. With isNew false, a note that the file has from
    // before stays, which is how it gets into the catalogue with publishNewFiles.
    NewEntry(const Publication &from, bool isNew)
        : name(from.file->queryName()), entry(isNew ? newFileEntry(name) : fileEntry(name)),
          superEntry(superFileEntry(name)), parts(from.file->getDescriptor()), overwrite(from.overwrite)
    {
        if (isNew)
            from.file->queryProperties().setAttribute("@madeFrom", noteOfNewFiles->c_str());
        serializePTree(&from.file->queryProperties(), bytes);
    }
    /// Also returns true if there is a superfile of this name, because it is never overwritten.
    bool isTaken(IStoreBackend &store) const
    {
        // The contents and the version are not used; what counts is whether the read finds
        // something.
        MemoryBuffer tree;
        uint64_t present;
        // With overwrite, only a superfile is in the way. Without it, a file at the entry itself
        // or a published file is enough, which matters if the entry is under "NewFiles".
        return store.read(superEntry.c_str(), tree, present) ||
               (!overwrite &&
                (store.read(entry.c_str(), tree, present) || store.read(fileEntry(name).c_str(), tree, present)));
    }

    // Borrowed from the file, which must stay alive and keep its name as long as this. It is
    // declared before the entries because they are made from it, and members are initialised in
    // the order of their declaration.
    const char *const name;
    const std::string entry, superEntry;
    const Owned<IFileDescriptor> parts;
    const bool overwrite;
    MemoryBuffer bytes;
};

/// Returns false if another process has changed one of the entries in the meantime. `left` are entries that the files
/// give up.
bool tryToPublish(IStoreBackend &store, const std::deque<NewEntry> &entries, const Paths &newPaths,
                  const std::vector<std::string> &left)
{
    std::vector<StoreWrite> writes;
    std::vector<DyingParts> replaced;
    for (const NewEntry &one : entries) {
        // Version 0 stands for "no entry". Without overwrite it stays 0, so an existing file makes
        // the write fail.
        uint64_t version = 0;
        if (one.overwrite)
            if (Owned<IFileDescriptor> old = readFile(store, one.entry, version))
                replaced.emplace_back(*old, newPaths);
        writes.push_back({one.entry.c_str(), int64_t(version), &one.bytes});
        // Changes nothing, but makes the write depend on there being no superfile of this name.
        writes.push_back({one.superEntry.c_str(), 0, nullptr});
    }
    for (const DyingParts &parts : replaced)
        parts.addWrites(writes);
    // Part of the same write, so that readers do not find a file both as a new one and in the
    // catalogue, or in neither.
    for (const std::string &entry : left)
        writes.push_back({entry.c_str(), -1, nullptr});
    const bool isWritten = store.write(writes.data(), unsigned(writes.size()));
    // The old parts may go only when their entries are replaced. After a failed write the
    // catalogue still refers to them, so they are spared, and the next attempt starts from a fresh
    // read.
    for (DyingParts &parts : replaced)
        isWritten ? parts.remove() : parts.spare();
    return isWritten;
}

// A file made of other files, which are looked up in the catalogue when they are first needed, or
// are given by setMembers. The lock protects the two lists; the properties are not covered by it.
class SuperFile final : public CatalogueFile<IDistributedSuperFile>
{
public:
    SuperFile(const char *name, IPropertyTree *taken, FileTransaction *transaction)
        : CatalogueFile(name, transaction), tree(taken)
    {
    }

    // Marks both lists as known, so that the catalogue is not asked for the members. The files are
    // taken as they are: a superfile among them is not replaced by its own members. Meant for a
    // new object, since it appends.
    void setMembers(const IArrayOf<IDistributedFile> &files)
    {
        LockScope block(lock);
        for (Members *known : {&direct, &nested}) {
            for (IDistributedFile *file : files)
                known->files.append(linked(file));
            known->known = true;
        }
    }
    IPropertyTree &queryProperties() override { return *tree; }
    bool getTime(CDateTime &out) override;
    bool getChecksum(unsigned &out) override;
    IFileDescriptor *getDescriptor(const char *cluster) override;
    IDistributedSuperFile *queryAsSuperFile() override { return this; }
    void prepare(const char *, IUserDescriptor *) override { throwUnexpected("naming a superfile"); }
    // A superfile cannot be published in this way, with or without overwrite.
    void publishAs(const char *logicalName, bool) override
    {
        throwErrorf(errorFileInCatalogue, "File %s already exists", name.c_str());
    }
    void removeFromCatalogue(unsigned timeoutMs) override
    {
        remove(superFileEntry(name.c_str()), nullptr, timeoutMs); // its sub files are kept
    }
    unsigned numSubFiles(bool throughNested) override
    {
        LockScope block(lock);
        return unsigned(members(throughNested).length());
    }
    IDistributedFile *getSubFile(unsigned idx, bool throughNested) override
    {
        LockScope block(lock);
        const IArrayOf<IDistributedFile> &files = members(throughNested);
        // An index past the end gives null, so callers can also count up until there is no more.
        return idx < files.length() ? linked(files.item(idx)) : nullptr;
    }

private:
    // The caller must hold the lock. A list is filled once and then stays, so the reference
    // remains usable.
    const IArrayOf<IDistributedFile> &members(bool throughNested);
    void addMembers(const IPropertyTree &from, bool throughNested, StringArray &open, IArrayOf<IDistributedFile> &out);

    Owned<IPropertyTree> tree;
    Mutex lock;
    struct Members
    {
        bool known = false;
        IArrayOf<IDistributedFile> files;
    } direct, nested; // looked up once, so that all callers get the same list
};

// Looks only at unpublished files. The result is marked as new, so that its removal goes to the
// entry under "NewFiles".
IDistributedFile *findNewFile(IStoreBackend &store, const char *name, FileTransaction *transaction)
{
    Owned<IPropertyTree> tree(readStoreEntry(store, newFileEntry(name)));
    return tree ? new PlainFile(name, createDescriptor(store, tree.detach()).get(), transaction, true) : nullptr;
}

// Returns a new reference, or null. The order matters: a process that leaves its files unpublished
// must see its own new file before the published one of the same name.
IDistributedFile *findFile(const char *name, FileTransaction *transaction)
{
    Owned<IStoreBackend> store = getStoreBackend();
    if (noteOfNewFiles)
        if (IDistributedFile *found = findNewFile(*store, name, transaction))
            return found;
    if (Owned<IPropertyTree> tree{readStoreEntry(*store, fileEntry(name))}) {
        Owned<IFileDescriptor> desc = createDescriptor(*store, tree.detach());
        return new PlainFile(name, desc.get(), transaction);
    }
    if (Owned<IPropertyTree> tree{readStoreEntry(*store, superFileEntry(name))})
        return new SuperFile(name, tree.detach(), transaction);
    return nullptr;
}

const IArrayOf<IDistributedFile> &SuperFile::members(bool throughNested)
{
    Members &wanted = throughNested ? nested : direct;
    if (!wanted.known) {
        StringArray open;
        // Starts with this superfile's own name, so that it is skipped if it turns up among its
        // members at any depth.
        open.append(name.c_str());
        // Collected separately, so that if a lookup throws, the list stays unknown and the next
        // call tries again instead of using half of it.
        IArrayOf<IDistributedFile> found;
        addMembers(*tree, throughNested, open, found);
        wanted.files = std::move(found);
        wanted.known = true;
    }
    return wanted.files;
}

// Ignores names without a file. `open` has the superfiles around this one, which must not contain themselves.
void SuperFile::addMembers(const IPropertyTree &from, bool throughNested, StringArray &open,
                           IArrayOf<IDistributedFile> &out)
{
    for (IPropertyTree &sub : eachMatch(from, "SubFile")) {
        CDfsLogicalFileName subName;
        if (!subName.setChecked(sub.queryAttribute("@name")) || open.contains(subName.get()))
            continue;
        // Members get no transaction, so removing one of them takes effect at once, even if the
        // superfile was looked up with a transaction.
        Owned<IDistributedFile> file(findFile(subName.get(), nullptr));
        if (!file)
            continue;
        // The list of direct members keeps superfiles as they are. The nested list has their plain
        // files in their place.
        if (!throughNested || !file->queryAsSuperFile()) {
            out.append(file.detach());
            continue;
        }
        open.append(subName.get());
        addMembers(file->queryProperties(), true, open, out);
        // Only the superfiles on the way down to the current one stay in the list. So if A has B
        // and C, and both have D, the files of D are added twice, while A in B in A ends at the
        // second A.
        open.remove(open.length() - 1);
    }
}

// Returns the time of the newest member, unless the superfile has its own.
bool SuperFile::getTime(CDateTime &out)
{
    if (CatalogueFile::getTime(out))
        return true;
    // The failed attempt above may have left something in it, and the loop takes a null time as
    // "none yet".
    out.clear();
    LockScope block(lock);
    for (IDistributedFile *file : members(true)) {
        CDateTime time;
        if (file->getTime(time) && (out.isNull() || time.secondsSince(out) > 0))
            out = time;
    }
    // False if there are no members, or none of them has a time.
    return !out.isNull();
}

bool SuperFile::getChecksum(unsigned &out)
{
    LockScope block(lock);
    unsigned sum = 0;
    for (IDistributedFile *file : members(true)) {
        unsigned crc;
        // One member without a checksum is enough to have none for the whole, and the caller's
        // value is not changed.
        if (!file->getChecksum(crc))
            return false;
        // Checksums 5 and 7 give 5 * 31 + 7 = 162, in the other order 7 * 31 + 5 = 222. Overflow
        // wraps around, which is defined for unsigned numbers.
        sum = sum * 31 + crc; // depends on the order: with another order of members, it is another file
    }
    out = sum;
    return true;
}

// Describes one file that has the parts of all members, one after the other.
IFileDescriptor *SuperFile::getDescriptor(const char *cluster)
{
    LockScope block(lock);
    const IArrayOf<IDistributedFile> &files = members(true);
    // With a single member its own descriptor is returned, which has the member's name and not
    // that of the superfile.
    if (files.length() == 1)
        return files.item(0)->getDescriptor(cluster);
    Owned<IFileDescriptor> all(createFileDescriptor());
    all->setLogicalName(name.c_str());
    for (IDistributedFile *file : files) {
        Owned<IFileDescriptor> member(file->getDescriptor(cluster));
        // The parts of this member go behind those already there: with members of 3 and 2 parts,
        // the second starts at 3, the count becomes 5, and its parts get the places 3 and 4.
        unsigned first = all->countParts();
        all->setPartCount(first + member->countParts());
        for (unsigned i = 0; i < member->countParts(); ++i) {
            IPartDescriptor &part = *member->queryPartAt(i);
            RemoteFilename place;
            StringBuffer path;
            // Place and path are taken from copy 0 and set for each part, because members can be
            // in different directories, so the paths cannot follow from the superfile's name.
            part.locateCopy(0, place).getLocalPath(path);
            all->placePart(first + i, place.queryEndpoint(), path.text(), copyPTree(&part.queryProperties()));
        }
        for (const char *shared : {"@kind", "@format", "@blockCompressed"})
            all->queryProperties().setAttribute(shared, member->queryProperties().queryAttribute(shared));
    }
    return all.detach();
}

// ---- The directory -------------------------------------------------------------------------------------------------

void noteAccess(IStoreBackend &store, const char *name, IPropertyTree &properties)
{
    // Limits the writes for files that are read often. If 12:00:00 is stored, a read at 12:00:59
    // writes nothing and one at 12:01:00 does.
    constexpr int64_t grain = 60; // in seconds
    std::string entry = accessEntry(name);
    Owned<IPropertyTree> known(readStoreEntry(store, entry));
    CDateTime last, now;
    now.setNow();
    // A missing entry and one without a usable time are written anew as well.
    if (!known || !last.setText(known->queryAttribute("@accessed")) || now.secondsSince(last) >= grain) {
        StringBuffer text;
        known.take(createPTree("File"));
        known->setAttribute("@name", name);
        known->setAttribute("@accessed", appendNow(text).text());
        MemoryBuffer bytes;
        serializePTree(known.get(), bytes);
        // Written whatever is there now: if two readers do this at the same time, either result is
        // good enough.
        StoreWrite write{entry.c_str(), -1, &bytes};
        try {
            store.write(&write, 1, false);
        } catch (IPilkClient_Exception *e) { // the caller gets the file all the same
            e->Release();
        }
    }
    // There is a tree in any case by now, read or just made. After a failed write the caller still
    // sees the new time.
    properties.setAttribute("@accessed", known->queryAttribute("@accessed"));
}

class FileDirectory final : public IDistributedFileDirectory
{
public:
    IDistributedFile *lookup(const CDfsLogicalFileName &name, AccessMode mode, bool isPrivilegedUser,
                             IDistributedFileTransaction *transaction) override
    {
        if (!name.isValid() || name.isOsPath() || name.namesOtherStore() || name.namesRemoteStorage())
            return nullptr;
        // The cast requires a transaction from createDistributedFileTransaction, or null.
        Owned<IDistributedFile> file(findFile(name.get(), static_cast<FileTransaction *>(transaction)));
        if (!file)
            return nullptr;
        // Comes before the access is noted, so that a denied read does not count as one.
        if (!isPrivilegedUser && file->isRestrictedAccess())
            throwAccessDenied(name.get());
        // Tests the bit of value 1, which is in read (1), readRandom (5) and readSequential (9),
        // but not in write (2) or writeSequential (10). For the others, the last access is only
        // shown.
        if (unsigned(mode) & unsigned(AccessMode::read))
            noteAccess(*getStoreBackend(), name.get(), file->queryProperties());
        else if (Owned<IPropertyTree> known{readStoreEntry(*getStoreBackend(), accessEntry(name.get()))})
            file->queryProperties().setAttribute("@accessed", known->queryAttribute("@accessed"));
        return file.detach();
    }

    IDistributedFile *createFile(IFileDescriptor *desc) override
    {
        const char *name = desc->queryProperties().queryAttribute("@name");
        // Without a name the file gets an empty one, until prepare gives it a real one.
        return new PlainFile(name ? name : "", desc, nullptr);
    }
    IDistributedFile *createSuperFile(IPropertyTree *taken, const IArrayOf<IDistributedFile> &members) override
    {
        const char *name = taken->queryAttribute("@name");
        Owned<SuperFile> file(new SuperFile(name ? name : "", taken, nullptr));
        file->setMembers(members);
        return file.detach();
    }

    IPTreeIterator *findEntries(const char *mask) override
    {
        CDfsLogicalFileName pattern;
        // Brings the mask into the same form as the stored names, such as lower case. It is not
        // tested for being valid.
        pattern.set(mask);
        Owned<IStoreBackend> store = getStoreBackend();
        StringArray entries;
        store->list("Files", entries);
        Owned<IPropertyTree> found(createPTree("Files"));
        for (unsigned i = 0; i < entries.length(); ++i) {
            StorePath path(entries.item(i));
            // The name is read from the predicate of the second step below, so paths of another
            // shape have to be skipped first.
            if (path.entrySteps != 2 || !path.whole)
                continue;
            const char *name = path.parsed.steps[1].predicates[0].value.get();
            if (!WildMatch(name, pattern.get()))
                continue;
            Owned<IPropertyTree> file(readStoreEntry(*store, entries.item(i)));
            // A file can be removed between the listing and this read.
            if (!file)
                continue;
            // Keeps the kind of element, so that files and superfiles can be told apart, but only
            // the attributes are copied, not the parts.
            IPropertyTree *entry = found->addChild(nullptr, createPTree(file->queryName()));
            Owned<IPTreeAttributeIterator> attributes(file->getAttributes());
            for (bool more = attributes->first(); more; more = attributes->next())
                entry->setAttribute(attributes->queryName(), attributes->queryValue());
            entry->setAttribute("@name", name);
            if (Owned<IPropertyTree> access{readStoreEntry(*store, accessEntry(name))})
                entry->setAttribute("@accessed", access->queryAttribute("@accessed"));
        }
        return found->getMatches("*");
    }

    bool removeFile(const char *name, unsigned timeoutMs) override
    {
        CDfsLogicalFileName logical;
        if (!logical.setChecked(name) || logical.namesOtherStore() || logical.namesRemoteStorage())
            return false;
        Owned<IDistributedFile> file(findFile(logical.get(), nullptr));
        if (!file)
            return false;
        // Has to be fetched before the removal, and has all clusters. It is null for a superfile,
        // whose members and their folders stay.
        const Owned<IFileDescriptor> parts(file->queryAsSuperFile() ? nullptr : file->getDescriptor(nullptr));
        file->removeFromCatalogue(timeoutMs);
        // Only now can the folders be empty, as the parts were in them before.
        if (parts)
            removeEmptyFolders(logical.get(), *parts);
        return true;
    }
};

} // namespace

void throwAccessDenied(const char *file) { throwErrorf(4124, "Access to file %s denied", file); }

static void publish(const std::vector<Publication> &files, bool isNew, const std::vector<std::string> &left)
{
    std::deque<NewEntry> entries;
    // Has the paths of all files before the first attempt, because a file that is replaced could
    // share a path with any of the new ones, not just with its own successor.
    Paths newPaths;
    for (const Publication &file : files)
        newPaths.merge(getPaths(*entries.emplace_back(file, isNew).parts));
    Owned<IStoreBackend> store = getStoreBackend();
    // A failed attempt has two possible reasons. If a name is taken, trying again is useless and
    // this throws. Otherwise an old file was changed or removed in the meantime, and the next
    // attempt reads its new version.
    while (!tryToPublish(*store, entries, newPaths, left))
        for (const NewEntry &one : entries)
            if (one.isTaken(*store))
                throwErrorf(errorFileInCatalogue, "File %s already exists", one.name);
}

void publishTogether(const std::vector<Publication> &files) { publish(files, noteOfNewFiles.has_value(), {}); }

bool isPublishedMeanwhile(const char *name)
{
    const Owned<StoreClient> client = getConnectedClient();
    MemoryBuffer tree;
    uint64_t version;
    // Compares the version of the entry with the first change that the client knows of. A file
    // that was published and removed again gives false, as there is no entry to compare.
    return client->queryBackend().read(fileEntry(name).c_str(), tree, version) && version > client->queryFirstChange();
}

void leaveNewFilesUnpublished(const char *madeFrom) { noteOfNewFiles = madeFrom; }

void noteMadeFrom(const std::vector<std::string> &newFiles, const char *madeFrom)
{
    std::vector<std::string> entries;
    for (const std::string &name : newFiles)
        entries.push_back(newFileEntry(name.c_str()));
    // Changes the stored entries only. Files that this process makes later still get the note
    // given to leaveNewFilesUnpublished.
    updateStore(entries, [madeFrom](StoreTrees &trees, StoreWrites &) {
        for (const Owned<IPropertyTree> &file : trees)
            file->setAttribute("@madeFrom", madeFrom);
    });
}

std::string getPublishedNote(const char *name)
{
    const Owned<IPropertyTree> file(readStoreEntry(*getStoreBackend(), fileEntry(name)));
    // Points into the tree, which has to live until the text is copied into the result.
    const char *known = file ? file->queryAttribute("@madeFrom") : nullptr;
    return known ? known : "";
}

void publishNewFiles(const std::vector<std::string> &names)
{
    Owned<IStoreBackend> store = getStoreBackend();
    IArrayOf<IDistributedFile> files;
    std::vector<Publication> publications;
    std::vector<std::string> left;
    for (const std::string &name : names)
        if (IDistributedFile *file = findNewFile(*store, name.c_str(), nullptr)) {
            // The array holds the references, since a Publication only borrows its file. It must
            // live until publish has returned.
            files.append(file);
            publications.push_back({file, true});
            left.push_back(newFileEntry(name.c_str()));
        }
    // With isNew false, the files go to the catalogue, and the same change removes their entries
    // under "NewFiles".
    if (!publications.empty())
        publish(publications, false, left);
}

std::vector<std::string> listNewFiles()
{
    StringArray entries;
    getStoreBackend()->list("NewFiles", entries);
    std::vector<std::string> names;
    for (unsigned i = 0; i < entries.length(); ++i)
        names.push_back(getEntryKey(entries.item(i)));
    return names;
}

void removeNewFiles(const std::vector<std::string> &names)
{
    Owned<IStoreBackend> store = getStoreBackend();
    // Asks for new files only, so a published file of the same name is not touched. Each file is
    // removed in a change of its own, and 0 waits for its lock without limit.
    for (const std::string &name : names)
        if (Owned<IDistributedFile> file{findNewFile(*store, name.c_str(), nullptr)})
            file->removeFromCatalogue(0);
}

IDistributedFileTransaction *createDistributedFileTransaction() { return new FileTransaction; }

IDistributedFileDirectory &queryDistributedFileDirectory()
{
    // Made at the first call, which is safe with several threads. It has no data of its own, so
    // all callers can share it.
    static FileDirectory directory;
    return directory;
}

uint64_t getGlobalUniqueIds(unsigned num, SocketEndpoint *)
{
    // The number is tested first, so that asking for no ids does not need a connection to the
    // store.
    return num && usesClusterStore() ? getConnectedClient()->takeIds(num) : 0;
}
