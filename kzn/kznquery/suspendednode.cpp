// A suspended query has no activities, but still holds the files that it names, so that they can be listed.
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznplan/nodefiles.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/factory.h"
#include "platform/observe/log.h"

namespace {

class CQuirnServerDummyActivityFactory final : public CQuirnServerActivityFactory
{
public:
    explicit CQuirnServerDummyActivityFactory(const ActivityNode &node)
        : CQuirnServerActivityFactory(node, allStatistics)
    {
        try {
            findFiles(node.tree);
        } catch (IException *e) {
            Owned<IException> failure(e);
            logOperatorError("SUSPENDED QUERY File error = %s", messageOf(*e).c_str());
        }
    }

    IQuirnServerActivity *createActivity(IQuirnAgentContext *, IProbeManager *) const override
    {
        throwErrorf(errorInternal, "%s query %s is suspended and cannot be executed - error occurred at %s(%d)",
                    queryFactory.isQueryLibrary() ? "Library" : " ", queryFactory.queryQueryName(),
                    sanitizeSourceFile(__FILE__), __LINE__);
    }

    void getXrefInfo(IPropertyTree &reply, const IQuirnContextLogger &) const override
    {
        if (areFilesDynamic()) {
            for (const StringAttr *name : {&fileName, &indexName})
                if (!name->isEmpty())
                    addXrefByName(reply, name->get());
            return;
        }
        if (dataFile)
            addXrefFileInfo(reply, *dataFile);
        if (indexFile)
            addXrefFileInfo(reply, *indexFile);
    }

private:
    void findFiles(const IPropertyTree &tree)
    {
        auto nodeKind = VundActivityKind(tree.readInt("att[@name='_kind']/@value"));
        if (isSpillNode(tree) || writesFile(nodeKind))
            return;
        fileName.set(queryNodeFileName(tree, nodeKind));
        indexName.set(queryNodeIndexName(tree, nodeKind));
        if (areFilesDynamic())
            return;
        if (!indexName.isEmpty())
            indexFile = findFile(indexName.get(), pretendAllOpt || tree.readBool("att[@name='_isIndexOpt']/@value"));
        if (!fileName.isEmpty())
            dataFile = findFile(fileName.get(), pretendAllOpt || tree.readBool("att[@name='_isOpt']/@value"));
    }

    StringAttr fileName, indexName;
    Owned<const IResolvedFile> indexFile, dataFile; // null if it was not found
};

} // namespace

ServerActivityCreator *const createQuirnServerDummyActivityFactory = createFactory<CQuirnServerDummyActivityFactory>;
