#pragma once

// A query library that writes the data of other queries. Each file that it has written has a note of what it was made
// from: the program and the files that it reads. If these have not changed and the written files exist, the program
// need not run again.

#include "kzn/kznplan/querydll.h"
#include "platform/core/hash.h"
#include "platform/index/format.h"
#include "platform/io/file.h"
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

class DataProgram
{
public:
    using Names = std::set<std::string>;

    explicit DataProgram(const std::string &library) : library(library)
    {
        allowDllPath(library.c_str());
        Owned<IQueryDll> dll(createQueryDll(library.c_str()));
        const IConstWorkUnit *workunit = dll->queryWorkUnit();
        for (unsigned i = 0; workunit && i < workunit->numGraphs(GraphTypeActivities); ++i) {
            Owned<IWorkUnitGraph> graph(workunit->getGraph(i, GraphTypeActivities));
            Owned<IPropertyTree> tree(graph->getTree(false));
            for (const IPropertyTree &node : eachMatch(*tree, "//node")) {
                for (const char *file : {"att[@name='_fileName']/@value", "att[@name='_indexFileName']/@value"})
                    note(read, node.queryText(file));
                noteWritten(*dll, node.readInt("@id"));
            }
        }
        for (const std::string &name : written) // it may read what it has written earlier
            read.erase(name);
        program = hashProgram(*dll->queryDll());
    }

    std::string getName() const { return std::filesystem::path(library).stem().string().substr(3); }
    const std::string &queryLibrary() const { return library; }
    const Names &queryWritten() const { return written; }
    /// Returns whether it reads files of the other program, directly or as parts of a superfile.
    bool readsFrom(const DataProgram &other) const { return readsAny(other.written); }
    /// Returns whether it may have noted where rows are in files of the other program. Both programs' files then have
    /// to be replaced together.
    bool mayReferTo(const DataProgram &other) const { return readsAny(other.flat); }
    const std::string *findWrittenByBoth(const DataProgram &other) const
    {
        const auto found = std::find_if(written.begin(), written.end(),
                                        [&](const std::string &name) { return other.written.count(name); });
        return found == written.end() ? nullptr : &*found;
    }

    /// Returns whether its files exist, and were made from what it reads now. If not, also forgets files that an
    /// interrupted call has made from something else. If a program only says during its run which files it writes, it
    /// is never done.
    bool isDone()
    {
        madeFrom = describeSources();
        if (!hasWrittenAll()) {
            removeNewFiles({written.begin(), written.end()});
            if (!hasWrittenAll())
                return false;
        }
        noteNewFiles(); // they were held back after an earlier run
        return true;
    }
    /// Returns the value from the last call of `isDone`.
    const std::string &queryMadeFrom() const { return madeFrom; }
    /// Call this after the program has run.
    void noteDone()
    {
        noteNewFiles();
        for (const std::string &name : written)
            if (!isLogical(name))
                notePath(name);
    }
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

    static bool isLogical(const std::string &name) { return name.find("::") != name.npos; }
    static void note(Names &names, const char *given)
    {
        if (!given || !*given)
            return;
        CDfsLogicalFileName logical;
        logical.set(given);
        names.insert(isLogical(given) ? logical.get() : std::filesystem::path(given).lexically_normal().string());
    }
    void noteWritten(const IQueryDll &dll, int64_t id)
    {
        const HelperFactory create = dll.getFactory(("fAc" + std::to_string(id)).c_str());
        Owned<IHVundArg> helper(create ? create() : nullptr);
        constexpr unsigned later = VDXvarfilename | VDXdynamicfilename | VDXtemporary | VDXjobtemp;
        if (auto *file = dynamic_cast<IHVundDiskWriteArg *>(helper.get()); file && !(file->getFlags() & later)) {
            note(written, RtlText(file->getFileName()).get());
            note(flat, RtlText(file->getFileName()).get());
        } else if (auto *index = dynamic_cast<IHVundIndexWriteArg *>(helper.get())) {
            note(written, RtlText(index->getFileName()).get());
        }
    }
    bool readsAny(const Names &others) const
    {
        return std::any_of(read.begin(), read.end(), [&](const std::string &name) {
            if (others.count(name))
                return true;
            Owned<IDistributedFile> file = find(name);
            IDistributedSuperFile *super = file ? file->queryAsSuperFile() : nullptr;
            for (unsigned i = 0; super && i < super->numSubFiles(true); ++i)
                if (others.count(Owned<IDistributedFile>(super->getSubFile(i, true))->queryName()))
                    return true;
            return false;
        });
    }

    static Owned<IDistributedFile> find(const std::string &name)
    {
        CDfsLogicalFileName logical;
        logical.set(name.c_str());
        return Owned<IDistributedFile>(name.find('/') != name.npos ? nullptr
                                                                   : queryDistributedFileDirectory().lookup(
                                                                         logical, nullptr, AccessMode::read, false,
                                                                         false, nullptr, true, patienceMs));
    }
    static bool exists(const std::string &name)
    {
        std::error_code unknown; // its folder may be closed to this user
        return std::filesystem::exists(name, unknown) || Owned<IDistributedFile>(find(name));
    }

    // ---- What has been written

    /// Adds files whose names the program only says during its run.
    void noteNewFiles()
    {
        for (const std::string &name : listNewFiles())
            if (isMadeFromThis(name))
                written.insert(name);
    }
    bool hasWrittenAll() const
    {
        return !written.empty() && std::all_of(written.begin(), written.end(), [this](const std::string &name) {
            return isLogical(name) ? isMadeFromThis(name) && hasAllParts(name) : hasNoted(name);
        });
    }
    bool isMadeFromThis(const std::string &name) const
    {
        Owned<IDistributedFile> file = find(name);
        const char *known = file ? file->queryProperties().queryAttribute(attribute) : nullptr;
        return known && known == madeFrom;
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
    bool hasNoted(const std::string &path) const
    {
        Owned<IRemoteConnection> entry(querySDS().connect(entryOf(path).c_str(), 0, StoreModeNone, patienceMs));
        const IPropertyTree *known = entry ? entry->queryTree() : nullptr;
        return known && madeFrom == known->queryText(attribute) && getVersion(path) == known->queryText("@version");
    }

    // ---- What it is made from

    std::string describeSources() const
    {
        hash64_t all = program;
        for (const std::string &name : read)
            all = hashSource(name, all);
        StringBuffer text;
        return text.appendFormat("%016llx", (unsigned long long)all).text();
    }
    /// Hashes the program's own sources instead of the library, which also changes with the engine. A change of the
    /// engine only matters if it could not read older indexes, so their format version is a part of the hash.
    hash64_t hashProgram(const ILoadedDllEntry &dll) const
    {
        size_t length;
        const void *sources;
        return dll.getResource(length, sources, "MADEFROM", 1) ? hashBytes64(length, sources, keyfile::formatVersion)
                                                               : hashFile(library, 0);
    }
    /// Hashes the content of a file on this machine. For a published file, the names of the parts are enough, because
    /// they differ for each version.
    static hash64_t hashSource(const std::string &name, hash64_t seed)
    {
        std::error_code unknown; // the program will say why it cannot read the file
        if (std::filesystem::is_regular_file(name, unknown))
            return hashFile(name, seed);
        Owned<IDistributedFile> file = find(name);
        Owned<IFileDescriptor> parts(file ? file->getDescriptor() : nullptr);
        for (unsigned i = 0; parts && i < parts->countParts(); ++i) {
            StringBuffer path;
            parts->queryPartAt(i)->getLocalPath(path, 0);
            std::string version = std::filesystem::path(path.text()).filename();
            if (const char *modified = parts->queryPartAt(i)->queryProperties().queryAttribute("@modified"))
                version += modified;
            seed = hashBytes64(version.size(), version.data(), seed);
        }
        return seed;
    }
    static hash64_t hashFile(const std::string &path, hash64_t seed)
    {
        Owned<IMappedFile> content(Owned<IFile>(createFileObject(path.c_str()))->openMapped());
        return content ? hashBytes64(content->querySize(), content->queryData(), seed) : seed;
    }

    const std::string library;
    Names read, written, flat; // flat: the written files whose rows other files can refer to by their position
    hash64_t program;
    std::string madeFrom;
};
