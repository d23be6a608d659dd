#include "kzn/kzn/errors.h"
#include "kzn/kzn/packetheader.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznplan/dispatch.h"
#include "kzn/kznplan/librarycall.h"
#include "kzn/kznplan/nodefiles.h"
#include "kzn/kznquery/loadedquery.h"
#include "platform/core/clock.h"
#include "platform/loader/dllserver.h"
#include "platform/observe/log.h"
#include "platform/runtime/conversions.h"
#include "platform/tree/xml.h"
#include "platform/workunit/workunit.h"

#include <algorithm>

namespace {

/// The hash so far. Each step seeds the next one, so the order matters.
class QueryHash
{
public:
    QueryHash(const char *id, hash64_t start) : value(start), id(id ? id : ""), isTraced(doTrace(traceQueryHashes)) {}

    void add(const char *text) { value = rtlHash64VStr(text, value); }
    void add(const StringBuffer &bytes) { value = rtlHash64Data(bytes.length(), bytes.text(), value); }
    void add(const IResolvedFile &file) { value = file.addHash64(value); }
    void add(hash64_t part) { value = rtlHash64Data(sizeof(part), &part, value); }
    void trace(const char *source, const char *name = "") const
    {
        if (isTraced)
            DBGLOG("getQueryHash: %s %llu%s%s", id, (unsigned long long)value, source, name);
    }

    hash64_t value;

private:
    const char *id;
    const bool isTraced;
};

struct Node
{
    const IPropertyTree &tree; // belongs to the workunit
    VundActivityKind kind;
    bool isOnAgents; // it is in a child query of an activity that agents run
    std::string graph;
};

VundActivityKind kindOf(const IPropertyTree &node)
{
    return VundActivityKind(node.readInt("att[@name='_kind']/@value"));
}

void addNodes(const IPropertyTree &graph, const char *name, bool isOnAgents, std::vector<Node> &out)
{
    for (const IPropertyTree &node : eachMatch(graph, "node")) {
        out.push_back({node, kindOf(node), isOnAgents, name});
        const char *parentId = node.queryText("att[@name='_parentActivity']/@value");
        const IPropertyTree *parent = parentId ? graph.findChild("node", "@id", parentId) : nullptr;
        for (const IPropertyTree &inner : eachMatch(node, "att/graph"))
            addNodes(inner, name, isOnAgents || (parent && findAgentActivity(kindOf(*parent))), out);
    }
}

std::vector<Node> listNodes(const IConstWorkUnit &workunit)
{
    std::vector<Node> nodes;
    for (unsigned i = 0; i < workunit.numGraphs(GraphTypeActivities); ++i) {
        Owned<IWorkUnitGraph> graph(workunit.getGraph(i, GraphTypeActivities));
        Owned<IPropertyTree> tree(graph->getTree(false));
        addNodes(*tree, graph->queryName(), false, nodes);
    }
    return nodes;
}

/// Finds the libraries that the graphs call, and returns the hash of their versions. A library that a call does not
/// require may be missing. The runs that need it then fail.
hash64_t findLibraries(const std::vector<Node> &nodes, const LibraryFinder &findLibrary, UsedFiles &files)
{
    hash64_t hash = 0;
    for (const Node &node : nodes) {
        if (node.kind != VAKlibrarycall)
            continue;
        const LibraryCallFactoryExtra call = describeCall(node.tree);
        if (call.embedded)
            continue;
        const char *name = call.libraryName.get();
        try {
            Owned<IQueryFactory> library(findLibrary(name, call.interfaceHash));
            const hash64_t version = library->queryVersion();
            hash = rtlHash64Data(sizeof(version), &version, hash);
            files.libraries[name].set(static_cast<CQueryFactory *>(library.get()));
        } catch (IException *e) {
            if (e->errorCode() != errorLibrary || node.tree.readBool("hint[@name='required']/@value", true))
                throw;
            e->Release();
        }
    }
    return hash;
}

/// Agents also use the values that are computed once, and libraries may have been called for these.
bool doAgentsDependOnLibraries(const IQueryDll &dll, const std::vector<Node> &nodes)
{
    return hasOnceSection(dll) || std::any_of(nodes.begin(), nodes.end(), [](const Node &node) {
               return node.isOnAgents && node.kind == VAKlibrarycall;
           });
}

/// Adds a file to what a graph reads. Without a file, or if it could be replaced without another hash, the graph may
/// read anything.
void addInput(const std::string &graph, const IResolvedFile *file, UsedFiles &files)
{
    hash64_t &inputs = files.inputs.try_emplace(graph, 1).first->second;
    const bool isKnown = file && (file->isSuperFile() || !file->queryTimeStamp().isNull());
    inputs = inputs && isKnown ? file->addHash64(inputs) | 1 : 0;
}

/// Returns whether each run finds the files of the query itself. It does not if all runs share values: these were made
/// from one version of the files, and are only computed again for a query with another hash.
bool doRunsFindFiles(const IQueryDll &dll)
{
    return allFilesDynamic && (runOnce || !dll.queryWorkUnit() || !hasOnceSection(dll));
}

class FileHasher
{
public:
    FileHasher(QueryHash &hash, const IQuirnPackage &package, IConstWorkUnit *workunit, UsedFiles &files)
        : hash(hash), package(package), workunit(workunit), files(files)
    {
    }

    void addFilesOf(const Node &one)
    {
        const auto &[node, kind, _, graph] = one;
        if (writesFile(kind))
            return;
        add(queryNodeIndexName(node, kind), one, "att[@name='_isIndexOpt']/@value");
        if (!isSpillNode(node))
            add(queryNodeFileName(node, kind), one, "att[@name='_isOpt']/@value");
    }

private:
    void add(const char *name, const Node &node, const char *optPath)
    {
        if (!name)
            return;
        bool isOpt = pretendAllOpt || node.tree.readBool(optPath);
        Owned<const IResolvedFile> file(
            package.lookupFileName(name, isOpt, true, true, workunit, true, isCodeSignedNode(node.tree)));
        if (!file)
            return;
        files.all.push_back(Linked(file.get()));
        hash.add(*file);
        addInput(node.graph, file.get(), files);
        hash.trace(" from index ", name);
    }

    QueryHash &hash;
    const IQuirnPackage &package;
    IConstWorkUnit *workunit;
    UsedFiles &files;
};

} // namespace

hash64_t CQueryFactory::getQueryHash(const char *id, const IQueryDll *dll, const IQuirnPackage &package,
                                     const IPropertyTree *stateInfo, UsedFiles &files, bool isDynamic,
                                     const LibraryFinder &findLibrary)
{
    files.areDynamic = isDynamic || (dll && doRunsFindFiles(*dll));
    QueryHash hash(id, package.queryHash());
    hash.trace(" from package");
    if (dll) {
        hash.add(dll->queryDll()->queryName());
        hash.trace(" from dll");
        IConstWorkUnit *workunit = dll->queryWorkUnit();
        if (workunit && isCompiledForQuirn(*workunit)) {
            const std::vector<Node> nodes = listNodes(*workunit);
            // These come first, because they may not be loaded yet.
            const hash64_t libraries = findLibrary ? findLibraries(nodes, findLibrary, files) : 0;
            if (libraries && !isDynamic) {
                files.doAgentsNeedLibraries = doAgentsDependOnLibraries(*dll, nodes);
                if (files.doAgentsNeedLibraries)
                    hash.add(libraries);
                else
                    files.otherLibraries = libraries;
                hash.trace(" from libraries");
            }
            FileHasher hasher(hash, package, workunit, files);
            for (const Node &node : nodes)
                if (!files.areDynamic)
                    hasher.addFilesOf(node);
            if (!files.areDynamic && hasOnceSection(*dll)) {
                for (const Node &node : nodes) {
                    files.inputs.try_emplace(node.graph, 1);
                    if (::changesAnything(node.kind) || hasNameOfRun(node.tree))
                        addInput(node.graph, nullptr, files);
                }
                QueryHash code(id, package.hashEnvironment());
                code.add(dll->queryDll()->queryName());
                code.add(id);
                if (StringBuffer text; stateInfo)
                    code.add(toXML(stateInfo, text, 0, 0));
                files.code = code.value | 1;
            }
        }
    }
    if (id) {
        hash.add(id);
        hash.trace(" from id");
    }
    hash.add("Quirn");
    if (stateInfo) {
        StringBuffer text;
        hash.add(toXML(stateInfo, text, 0, 0));
        hash.trace(" from stateInfo");
    }
    hash.trace("");
    return hash.value;
}
