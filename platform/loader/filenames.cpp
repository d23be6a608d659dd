#include "platform/loader/filenames.h"
#include "platform/loader/dllserver.h"
#include "platform/runtime/activities/fetch.h"
#include "platform/runtime/activities/index.h"
#include "platform/runtime/steperror.h"
#include "platform/tree/tree.h"

#include <string>

bool readsFiles(VundActivityKind kind)
{
    switch (kind) {
    case VAKcsvread:
    case VAKxmlread:
    case VAKjsonread:
    case VAKfetch:
    case VAKcsvfetch:
    case VAKxmlfetch:
    case VAKjsonfetch:
    case VAKkeyedjoin:
    case VAKkeyeddenormalize:
    case VAKkeyeddenormalizegroup:
    case VAKindexgroupexists:
    case VAKindexgroupcount:
        return true;
    default:
        return kind >= VAKdiskread && kind <= VAKindexexists;
    }
}

namespace {

class NodeNotes
{
public:
    explicit NodeNotes(IPropertyTree &node) : node(node) {}

    void ask(IHVundArg &helper)
    {
        if (auto *disk = dynamic_cast<IHVundDiskReadBaseArg *>(&helper))
            note(data, disk->getFlags(), {VDXvarfilename | VDXdynamicfilename, VDRoptional},
                 [&] { return disk->getFileName(); });
        else if (auto *index = dynamic_cast<IHVundIndexReadBaseArg *>(&helper)) {
            note(data, index->getFlags(), {VIRvarfilename | VIRdynamicfilename, VIRoptional},
                 [&] { return index->getFileName(); });
            if (has(data.optional)) // the engine looks for the same as in keyed joins
                add(keys.optional, "1");
        } else if (auto *fetch = dynamic_cast<IHVundFetchBaseArg *>(&helper))
            noteFetch(*fetch);
        else if (auto *join = dynamic_cast<IHVundKeyedJoinArg *>(&helper)) {
            note(keys, join->getJoinFlags(),
                 {JFvarindexfilename | JFdynamicindexfilename | JFindexfromactivity, JFindexoptional},
                 [&] { return join->getIndexFileName(); });
            if (join->diskAccessRequired()) {
                add("_diskAccessRequired", "1");
                noteFetch(*join);
            }
        }
    }

private:
    struct Names
    {
        const char *file, *dynamic, *optional;
    };
    static constexpr Names data{"_fileName", "_file_dynamic", "_isOpt"};
    static constexpr Names keys{"_indexFileName", "_indexFile_dynamic", "_isIndexOpt"};
    struct Flags
    {
        unsigned dynamic, optional;
    };

    void noteFetch(IHVundFetchContext &fetch)
    {
        note(data, fetch.getFetchFlags(), {FFvarfilename | FFdynamicfilename, FFdatafileoptional},
             [&] { return fetch.getFileName(); });
    }
    template <class F> void note(const Names &names, unsigned given, const Flags &flags, F getName)
    {
        if (has(names.file) || has(names.dynamic))
            return;
        if (given & flags.dynamic)
            return add(names.dynamic, "1");
        const RtlText name(getName());
        if (!name)
            return;
        add(names.file, name.get());
        if (given & flags.optional)
            add(names.optional, "1");
    }
    bool has(const char *name) const { return node.exists(("att[@name='" + std::string(name) + "']").c_str()); }
    void add(const char *name, const char *value)
    {
        if (has(name))
            return;
        IPropertyTree *att = node.addChild(nullptr, createPTree("att"));
        att->setAttribute("@name", name);
        att->setAttribute("@value", value);
    }

    IPropertyTree &node;
};

} // namespace

void noteFileNames(const IPropertyTree &workunit, const ILoadedDllEntry &library)
{
    for (IPropertyTree &node : eachMatch(workunit, "Graphs/Graph//node")) {
        if (!readsFiles(VundActivityKind(node.readInt("att[@name='_kind']/@value"))))
            continue;
        noteStepBeingLoaded(unsigned(node.readInt("@id")));
        const std::string name = "fAc" + std::to_string(node.readInt("@id"));
        const auto create = reinterpret_cast<HelperFactory>(library.getEntry(name.c_str()));
        if (!create)
            continue;
        try {
            Owned<IHVundArg> helper(create());
            NodeNotes(node).ask(*helper);
        } catch (IException *e) {
            Owned<IException> failure(e); // the activity fails in the same way when it is loaded
        }
    }
}
