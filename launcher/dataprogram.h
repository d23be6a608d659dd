#pragma once

// A query library that writes the data of other queries. Each file that it has written has a note of what it was made
// from. If that has not changed and the written files exist, the program need not run again.

#include "kzn/kznplan/querydll.h"
#include "launcher/askapart.h"
#include "launcher/madefrom.h"
#include "launcher/publishedqueries.h"
#include "platform/core/hash.h"
#include "platform/index/format.h"
#include "platform/io/file.h"
#include "platform/io/heldfiles.h"
#include "platform/loader/dllserver.h"
#include "platform/runtime/activities.h"
#include "platform/runtime/runtime.h"
#include "platform/store/catalogue.h"
#include "platform/store/storepath.h"
#include "platform/store/storeplace.h"
#include "platform/store/update.h"
#include "platform/tree/tree.h"
#include "platform/workunit/workunit.h"

#include <algorithm>
#include <filesystem>
#include <set>
#include <string>
#include <unistd.h>
#include <vector>

using FileNames = std::set<std::string>; // paths, or names in the catalogue, which contain "::"

inline bool isInCatalogue(const std::string &name) { return name.find("::") != name.npos; }

inline void addFileName(FileNames &names, const char *given)
{
    if (!given || !*given)
        return;
    CDfsLogicalFileName logical;
    logical.set(given);
    names.insert(isInCatalogue(given) ? logical.get() : getPlainPath(given));
}

/// Returns the files that the query says it reads. It may choose others when it runs.
inline FileNames getFilesRead(const IConstWorkUnit *workunit)
{
    FileNames names;
    forEachActivity(workunit, [&](const IPropertyTree &node) {
        for (const char *file : {"att[@name='_fileName']/@value", "att[@name='_indexFileName']/@value"})
            addFileName(names, node.queryText(file));
    });
    return names;
}

inline FileNames getFilesWritten(const IQueryDll &dll)
{
    FileNames names;
    forEachActivity(dll.queryWorkUnit(), [&](const IPropertyTree &node) {
        const HelperFactory create = dll.getFactory(("fAc" + std::to_string(node.readInt("@id"))).c_str());
        Owned<IHVundArg> helper(create ? create() : nullptr);
        constexpr unsigned later = VDXvarfilename | VDXdynamicfilename | VDXtemporary | VDXjobtemp;
        if (auto *file = dynamic_cast<IHVundDiskWriteArg *>(helper.get()); file && !(file->getFlags() & later))
            addFileName(names, RtlText(file->getFileName()).get());
        else if (auto *index = dynamic_cast<IHVundIndexWriteArg *>(helper.get()))
            addFileName(names, RtlText(index->getFileName()).get());
    });
    return names;
}

/// Returns the name of a query, such as "books" for "lib/libbooks.so".
inline std::string getQueryName(const std::string &library)
{
    const std::string name = std::filesystem::path(library).stem();
    return name.starts_with("lib") ? name.substr(3) : name;
}

/// Throws if the library cannot be loaded, even if its code would end this process, or never return.
inline Owned<IQueryDll> openQueryLibrary(const std::string &path)
{
    allowDllPath(path.c_str());
    const auto load = [&path] { return Owned<IQueryDll>(createQueryDll(path.c_str())); };
    if (const std::string mistake = findFailureApart(path.c_str(), load); !mistake.empty())
        throwError(MSGAUD_user, DllErrCannotLoad, mistake.c_str());
    return load();
}

class DataProgram
{
public:
    using Names = FileNames;
    static constexpr char unfinished[] = "written by "; // the notes of new files begin so until the program has ended

    /// A program that cannot be loaded, so that nobody knows what it reads.
    DataProgram(const std::string &library, const Names &written) : library(library), written(written) {}
    explicit DataProgram(const std::string &library) : library(library)
    {
        const Owned<IQueryDll> dll = openQueryLibrary(library);
        named = getFilesRead(dll->queryWorkUnit());
        written = getFilesWritten(*dll);
        program = toText(hashProgram(*dll->queryDll()));
        noteRead(named);
        for (const std::string &name : written)
            if (const MadeFrom last(getNote(name)); last.program == program)
                noteRead(last.getRead());
    }

    std::string getName() const { return getQueryName(library); }
    const std::string &queryLibrary() const { return library; }
    bool isLoaded() const { return !program.empty(); }
    const Names &queryRead() const { return read; }
    const Names &queryWritten() const { return written; }
    bool writesAny(const Names &files) const
    {
        return std::any_of(files.begin(), files.end(), [this](const std::string &file) { return written.count(file); });
    }
    /// Returns whether the program has written this file of the catalogue, which it may only have named while it ran.
    bool hasWritten(const std::string &name) const
    {
        return written.count(name) || MadeFrom(getPublishedNote(name.c_str())).program == program;
    }
    /// Returns whether this new file was written by a program that has not ended well.
    static bool isUnfinished(const std::string &newFile) { return getNote(newFile).starts_with(unfinished); }
    /// Returns all files in the catalogue that data programs have written.
    static Names listMadeFiles()
    {
        Names names;
        Owned<IPTreeIterator> files(queryDistributedFileDirectory().findEntries("*"));
        for (bool more = files->first(); more; more = files->next())
            if (files->query().queryAttribute(attribute))
                names.insert(files->query().queryAttribute("@name"));
        return names;
    }
    /// Returns these files, with the members of a superfile in its place.
    static Names getMembers(const Names &names)
    {
        Names members;
        for (const std::string &name : names) {
            Owned<IDistributedFile> file = find(name);
            IDistributedSuperFile *super = file ? file->queryAsSuperFile() : nullptr;
            if (!super)
                members.insert(name);
            for (unsigned i = 0; super && i < super->numSubFiles(true); ++i)
                members.insert(Owned<IDistributedFile>(super->getSubFile(i, true))->queryName());
        }
        return members;
    }
    const std::string *findWrittenByBoth(const DataProgram &other) const
    {
        const auto found = std::find_if(written.begin(), written.end(),
                                        [&](const std::string &name) { return other.written.count(name); });
        return found == written.end() ? nullptr : &*found;
    }

    /// Compares its files with the sources as they are held, and removes new files that an interrupted call has made
    /// from something else.
    void removeStale(HeldFiles &sources)
    {
        madeFrom = describe(sources).getText();
        if (!isDone())
            removeNewFiles({written.begin(), written.end()});
        if (isDone())
            noteNewFiles(madeFrom); // they were held back after an earlier run
    }
    /// Returns whether its files exist, and were made from the sources that `removeStale` has seen. If a program only
    /// says during its run which files it writes, it is never done.
    bool isDone() const
    {
        return !written.empty() && std::all_of(written.begin(), written.end(), [this](const std::string &name) {
            return getNote(name) == madeFrom && (!isInCatalogue(name) || hasAllParts(name));
        });
    }
    /// Adds sources. The library does not name all of them.
    void noteRead(const Names &names)
    {
        for (const std::string &name : names)
            if (!written.count(name)) // it may read what it has written earlier
                read.insert(name);
    }
    /// Call this after the program has run. Its new files still have the note `label`, and `asked` are the names of the
    /// files that it has read by their paths.
    void noteDone(HeldFiles &sources, const std::string &label, const Names &asked)
    {
        noteNewFiles(label);
        read.clear(); // in earlier runs, it may have read others
        noteRead(named);
        noteRead(asked);
        madeFrom = describe(sources).getText();
        std::vector<std::string> newFiles;
        for (const std::string &name : written)
            if (!isInCatalogue(name))
                notePath(name);
            else if (getNote(name) == label)
                newFiles.push_back(name);
        noteMadeFrom(newFiles, madeFrom.c_str());
    }
    /// Returns a source that was written in place since it was opened. Empty: there is none.
    std::string findOverwritten(HeldFiles &sources) const
    {
        const auto found = std::find_if(read.begin(), read.end(), [&](const std::string &name) {
            sources.getHash(name); // a later change must not get into the note of what the program has read
            return sources.hasChanged(name);
        });
        return found == read.end() ? "" : *found;
    }
    /// Returns a published file that was replaced since the program has begun to read it. Empty: there is none.
    std::string findReplaced(HeldFiles &sources) const
    {
        const Names replaced = describe(sources).compare(MadeFrom(madeFrom));
        return replaced.empty() ? "" : *replaced.begin();
    }
    /// Returns what the data in use does not have yet: sources in another version, its own new files, and the program
    /// if its code has changed.
    Names findNew(HeldFiles &sources) const
    {
        Names names;
        const MadeFrom present = describe(sources);
        for (const std::string &name : written) {
            const std::string used = isInCatalogue(name) ? getPublishedNote(name.c_str()) : getNote(name);
            if (used.empty())
                continue;
            const MadeFrom last(used);
            names.merge(present.compare(last));
            if (last.program != program)
                names.insert(library);
        }
        for (const std::string &name : listNewFiles())
            if (written.count(name))
                names.insert(name);
        return names;
    }
    /// Returns whether its data in use was made by other code.
    bool hasNewCode(HeldFiles &sources) const { return findNew(sources).count(library); }
    /// Returns whether there is data of an earlier run.
    bool hasWrittenAny() const
    {
        return std::any_of(written.begin(), written.end(), [](const std::string &name) { return exists(name); });
    }
    /// Returns whether it has files that are not in the catalogue yet.
    bool hasNewFiles() const
    {
        const std::vector<std::string> names = listNewFiles();
        return std::any_of(names.begin(), names.end(), [this](const std::string &name) { return written.count(name); });
    }
    /// Returns a file of `writer` that this program reads and that is missing. Empty: all of them exist.
    std::string findMissingSource(const DataProgram &writer) const
    {
        for (const std::string &name : read)
            if (writer.written.count(name) && !exists(name))
                return name;
        return {};
    }

private:
    static constexpr char attribute[] = "@madeFrom";
    static constexpr unsigned patienceMs = 30000;

    // ---- Which files

    static Owned<IDistributedFile> find(const std::string &name)
    {
        CDfsLogicalFileName logical;
        logical.set(name.c_str());
        return Owned<IDistributedFile>(name.find('/') != name.npos
                                           ? nullptr
                                           : queryDistributedFileDirectory().lookup(logical, AccessMode::read, true));
    }
    static bool exists(const std::string &name)
    {
        std::error_code failure;
        return std::filesystem::exists(name, failure) || Owned<IDistributedFile>(find(name)) ||
               (failure && !isMissingFile(failure.value())); // it may be there, and other data may have to match it
    }

    // ---- What has been written

    /// Adds files whose names the program only says during its run.
    void noteNewFiles(const std::string &label)
    {
        for (const std::string &name : listNewFiles())
            if (getNote(name) == label)
                written.insert(name);
    }
    /// Returns whether all parts are in this folder. A copy of the folder makes its own data if it has none.
    static bool hasAllParts(const std::string &name)
    {
        Owned<IFileDescriptor> parts(find(name)->getDescriptor());
        for (unsigned i = 0; i < parts->countParts(); ++i) {
            StringBuffer path;
            parts->queryPartAt(i)->getLocalPath(path, 0);
            if (access(path.text(), R_OK) != 0 || !isInOwnFolder(path.text()) || hasOtherTime(*parts->queryPartAt(i)))
                return false;
        }
        return true;
    }
    /// Then nodes refuse to read it. This happens when files are restored by a command that does not keep their times.
    static bool hasOtherTime(IPartDescriptor &part)
    {
        StringBuffer path;
        CDateTime published, present;
        return published.setText(part.queryProperties().queryAttribute("@modified")) &&
               Owned<IFile>(createFileObject(part.getLocalPath(path, 0).text()))->getModified(present) &&
               present.secondsSince(published) != 0;
    }

    // ---- What it was made from

    /// Returns the note of a file as this process sees it: of the new one, if there is one. Empty: there is none.
    static std::string getNote(const std::string &name)
    {
        if (!isInCatalogue(name))
            return getPathNote(name);
        Owned<IDistributedFile> file = find(name);
        const char *known = file ? file->queryProperties().queryAttribute(attribute) : nullptr;
        return known ? known : "";
    }

    // Files that are not in the catalogue, such as "people.csv", have an entry with the version that was written.
    static std::string entryOf(const std::string &path) { return collectionEntry("MadeFiles/File", path.c_str()); }
    static std::string getVersion(const std::string &path)
    {
        const FileStamp stamp = getFileStamp(path.c_str());
        return std::to_string(stamp.size) + " " + std::to_string(stamp.modifiedNs);
    }
    void notePath(const std::string &path) const
    {
        updateStore({entryOf(path)}, [&](StoreTrees &trees, StoreWrites &) {
            trees.front()->setAttribute(attribute, madeFrom.c_str());
            trees.front()->setAttribute("@version", getVersion(path).c_str());
        });
    }
    static std::string getPathNote(const std::string &path)
    {
        Owned<IRemoteConnection> entry(querySDS().connect(entryOf(path).c_str(), 0, StoreModeNone, patienceMs));
        const IPropertyTree *known = entry ? entry->queryTree() : nullptr;
        return known && getVersion(path) == known->queryText("@version") ? known->queryText(attribute) : "";
    }

    MadeFrom describe(HeldFiles &sources) const
    {
        MadeFrom all;
        all.program = program;
        for (const std::string &file : getMembers(read)) {
            all.add(file, getVersion(sources, file));
            all.addSourcesOf(MadeFrom(getNote(file)));
        }
        return all;
    }
    /// Hashes the content of a file on this machine. For a published file, the names of the parts are enough, because
    /// they differ for each version. Empty: there is no such file, and the program will say why it cannot read it.
    static std::string getVersion(HeldFiles &sources, const std::string &name)
    {
        if (const std::optional<hash64_t> content = sources.getHash(name))
            return toText(*content);
        Owned<IDistributedFile> file = find(name);
        Owned<IFileDescriptor> parts(file ? file->getDescriptor() : nullptr);
        hash64_t hash = 0;
        for (unsigned i = 0; parts && i < parts->countParts(); ++i) {
            StringBuffer path;
            parts->queryPartAt(i)->getLocalPath(path, 0);
            std::string version = std::filesystem::path(path.text()).filename();
            if (const char *modified = parts->queryPartAt(i)->queryProperties().queryAttribute("@modified"))
                version += modified;
            hash = hashBytes64(version.size(), version.data(), hash);
        }
        return parts ? toText(hash) : "";
    }
    /// Hashes the program's own sources instead of the library, which also changes with the engine. A change of the
    /// engine only matters if it could not read older indexes, so their format version is a part of the hash.
    hash64_t hashProgram(const ILoadedDllEntry &dll) const
    {
        size_t length;
        const void *sources;
        if (dll.getResource(length, sources, "MADEFROM", 1))
            return hashBytes64(length, sources, keyfile::formatVersion);
        Owned<IMappedFile> content(Owned<IFile>(createFileObject(library.c_str()))->openMapped());
        return content ? hashBytes64(content->querySize(), content->queryData(), 0) : 0;
    }
    static std::string toText(hash64_t hash)
    {
        StringBuffer text;
        return text.appendFormat("%016llx", (unsigned long long)hash).text();
    }

    const std::string library;
    Names named; // files that the library says it reads
    Names read;  // those, and others that it has read in its last run
    Names written;
    std::string program; // its hash
    std::string madeFrom;
};
