#pragma once

// A query library that writes the data of others. Each file that it has written says in the catalogue what it was made
// from: the program, and what that reads. As long as this is the same, and the parts are there, it need not run again.

#include "kzn/kznplan/querydll.h"
#include "platform/core/hash.h"
#include "platform/index/format.h"
#include "platform/io/file.h"
#include "platform/loader/dllserver.h"
#include "platform/runtime/activities.h"
#include "platform/runtime/runtime.h"
#include "platform/store/catalogue.h"
#include "platform/tree/tree.h"
#include "platform/workunit/workunit.h"

#include <filesystem>
#include <set>
#include <string>

class DataProgram
{
public:
    explicit DataProgram(const std::string &library)
    {
        allowDllPath(library.c_str());
        Owned<IQueryDll> dll(createQueryDll(library.c_str()));
        const IConstWorkUnit *workunit = dll->queryWorkUnit();
        for (unsigned i = 0; workunit && i < workunit->numGraphs(GraphTypeActivities); ++i) {
            Owned<IWorkUnitGraph> graph(workunit->getGraph(i, GraphTypeActivities));
            Owned<IPropertyTree> tree(graph->getTree(false));
            for (const IPropertyTree &node : eachMatch(*tree, "//node"))
                noteFiles(*dll, node.readInt("@id"));
        }
        madeFrom = hashProgram(*dll->queryDll(), library);
        for (const std::string &name : read)
            if (!written.count(name))
                madeFrom = hashSource(name, madeFrom);
    }
    /// A program that says only while it runs which files it writes is never done.
    bool isDone() const
    {
        const std::string wanted = getMark();
        for (const std::string &name : written) {
            Owned<IDistributedFile> file = find(name);
            const char *mark = file ? file->queryProperties().queryAttribute(attribute) : nullptr;
            if (!mark || mark != wanted || !hasAllParts(*file))
                return false;
        }
        return !written.empty();
    }
    void noteDone() const
    {
        for (const std::string &name : written) {
            StringBuffer path;
            CDfsLogicalFileName logical;
            logical.set(name.c_str());
            Owned<IRemoteConnection> entry(querySDS().connect(
                logical.makeFullnameQuery(path, DXB_PlainFile, true).text(), 0, StoreModeWrite, patienceMs));
            if (!entry)
                continue;
            entry->queryTree()->setAttribute(attribute, getMark().c_str());
            entry->commit();
        }
    }

private:
    static constexpr char attribute[] = "@madeFrom";
    static constexpr unsigned patienceMs = 30000;

    void noteFiles(const IQueryDll &dll, int64_t id)
    {
        const HelperFactory create = dll.getFactory(("fAc" + std::to_string(id)).c_str());
        Owned<IHVundArg> helper(create ? create() : nullptr);
        constexpr unsigned later = VDXvarfilename | VDXdynamicfilename | VDXtemporary | VDXjobtemp,
                           laterKeys = VIRvarfilename | VIRdynamicfilename;
        if (auto *file = dynamic_cast<IHVundDiskWriteArg *>(helper.get()); file && !(file->getFlags() & later))
            note(written, file->getFileName());
        else if (auto *index = dynamic_cast<IHVundIndexWriteArg *>(helper.get()))
            note(written, index->getFileName());
        else if (auto *source = dynamic_cast<IHVundDiskReadBaseArg *>(helper.get());
                 source && !(source->getFlags() & later))
            note(read, source->getFileName());
        else if (auto *keys = dynamic_cast<IHVundIndexReadBaseArg *>(helper.get());
                 keys && !(keys->getFlags() & laterKeys))
            note(read, keys->getFileName());
    }
    static void note(std::set<std::string> &names, char *taken)
    {
        const RtlText name(taken);
        if (name.get() && *name.get())
            names.insert(name.get());
    }

    static Owned<IDistributedFile> find(const std::string &name)
    {
        CDfsLogicalFileName logical;
        logical.set(name.c_str());
        return Owned<IDistributedFile>(queryDistributedFileDirectory().lookup(logical, nullptr, AccessMode::read, false,
                                                                              false, nullptr, true, patienceMs));
    }
    static bool hasAllParts(IDistributedFile &file)
    {
        Owned<IFileDescriptor> parts(file.getDescriptor());
        for (unsigned i = 0; i < parts->countParts(); ++i) {
            StringBuffer path;
            if (!std::filesystem::exists(parts->queryPartAt(i)->getLocalPath(path, 0).text()))
                return false;
        }
        return true;
    }

    std::string getMark() const
    {
        StringBuffer text;
        return text.appendFormat("%016llx", (unsigned long long)madeFrom).text();
    }
    /// By its own sources: the library changes with the engine, too. That matters when it could not read the old
    /// indexes.
    static hash64_t hashProgram(const ILoadedDllEntry &dll, const std::string &library)
    {
        size_t length;
        const void *sources;
        return dll.getResource(length, sources, "MADEFROM", 1) ? hashBytes64(length, sources, keyfile::formatVersion)
                                                               : hashFile(library, 0);
    }
    /// By content where it is a file of this machine; of a published one the time tells its versions apart.
    static hash64_t hashSource(const std::string &name, hash64_t seed)
    {
        if (std::filesystem::is_regular_file(name))
            return hashFile(name, seed);
        Owned<IDistributedFile> file = name.find('/') == name.npos ? find(name) : Owned<IDistributedFile>();
        const char *time = file ? file->queryProperties().queryAttribute("@modified") : nullptr;
        return time ? hashBytes64(strlen(time), time, seed) : seed;
    }
    static hash64_t hashFile(const std::string &path, hash64_t seed)
    {
        Owned<IMappedFile> content(Owned<IFile>(createFileObject(path.c_str()))->openMapped());
        return content ? hashBytes64(content->querySize(), content->queryData(), seed) : seed;
    }

    std::set<std::string> read, written;
    hash64_t madeFrom;
};
