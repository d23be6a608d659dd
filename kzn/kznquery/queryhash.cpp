#include "kzn/kzn/settings.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznplan/nodefiles.h"
#include "kzn/kznquery/loadedquery.h"
#include "platform/loader/dllserver.h"
#include "platform/observe/log.h"
#include "platform/runtime/conversions.h"
#include "platform/tree/xml.h"
#include "platform/workunit/workunit.h"

namespace {

/// The hash so far. Each step seeds the next one, so the order matters.
class QueryHash
{
public:
    QueryHash(const char *id, hash64_t start) : value(start), id(id ? id : ""), isTraced(doTrace(traceQueryHashes)) {}

    void add(const char *text) { value = rtlHash64VStr(text, value); }
    void add(const StringBuffer &bytes) { value = rtlHash64Data(bytes.length(), bytes.text(), value); }
    void add(const IResolvedFile &file) { value = file.addHash64(value); }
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

class FileHasher
{
public:
    FileHasher(QueryHash &hash, const IQuirnPackage &package, IConstWorkUnit *workunit, UsedFiles &files,
               const char *graph)
        : hash(hash), package(package), workunit(workunit), files(files), graph(graph)
    {
    }

    void addFilesOf(const IPropertyTree &node)
    {
        auto kind = VundActivityKind(node.readInt("att[@name='_kind']/@value"));
        if (changesAnything(kind) || kind == VAKworkunitread || node.exists("att[@name='_file_dynamic']") ||
            node.exists("att[@name='_indexFile_dynamic']"))
            files.all.push_back({graph, {}});
        if (writesFile(kind))
            return;
        add(queryNodeIndexName(node, kind), node, "att[@name='_isIndexOpt']/@value");
        if (!isSpillNode(node))
            add(queryNodeFileName(node, kind), node, "att[@name='_isOpt']/@value");
    }

private:
    void add(const char *name, const IPropertyTree &node, const char *optPath)
    {
        if (!name)
            return;
        bool isOpt = pretendAllOpt || node.readBool(optPath);
        Owned<const IResolvedFile> file(
            package.lookupFileName(name, isOpt, true, true, workunit, true, isCodeSignedNode(node)));
        if (!file)
            return;
        files.all.push_back({graph, Linked(file.get())});
        hash.add(*file);
        hash.trace(" from index ", name);
    }

    QueryHash &hash;
    const IQuirnPackage &package;
    IConstWorkUnit *workunit;
    UsedFiles &files;
    const char *graph;
};

} // namespace

hash64_t CQueryFactory::getQueryHash(const char *id, const IQueryDll *dll, const IQuirnPackage &package,
                                     const IPropertyTree *stateInfo, UsedFiles &files, bool isDynamic)
{
    QueryHash hash(id, package.queryHash());
    hash.trace(" from package");
    if (dll) {
        hash.add(dll->queryDll()->queryName());
        hash.trace(" from dll");
        IConstWorkUnit *workunit = dll->queryWorkUnit();
        bool filesMayChange = lockSuperFiles || allFilesDynamic || isDynamic || package.isCompulsory();
        if (!filesMayChange && workunit && isCompiledForQuirn(*workunit)) {
            files.areKnown = true;
            for (unsigned i = 0; i < workunit->numGraphs(GraphTypeActivities); ++i) {
                Owned<IWorkUnitGraph> graph(workunit->getGraph(i, GraphTypeActivities));
                Owned<IPropertyTree> tree(graph->getTree(false));
                FileHasher hasher(hash, package, workunit, files, graph->queryName());
                for (const IPropertyTree &node : eachMatch(*tree, "//node"))
                    hasher.addFilesOf(node);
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
