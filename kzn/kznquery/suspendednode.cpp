// A suspended query has no activities, but still holds the files that it names, so that they can be listed.
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznplan/nodefiles.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/factory.h"
#include "kzn/kznstate/package.h"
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
            StringBuffer message;
            logOperatorError("SUSPENDED QUERY File error = %s", e->errorMessage(message).text());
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
        if (allFilesDynamic) {
            addXrefByName(reply, fileName);
            addXrefByName(reply, indexName);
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
        if (allFilesDynamic || queryFactory.isDynamic())
            return;
        constexpr bool keep = true;
        if (!indexName.isEmpty())
            indexFile.take(lookup(indexName, pretendAllOpt || tree.readBool("att[@name='_isIndexOpt']/@value"), keep));
        if (!fileName.isEmpty())
            dataFile.take(lookup(fileName, pretendAllOpt || tree.readBool("att[@name='_isOpt']/@value"), keep));
    }
    /// Returns a new reference, or null.
    const IResolvedFile *lookup(const StringAttr &name, bool isOpt, bool cacheResult) const
    {
        return queryFactory.queryPackage().lookupFileName(name.get(), isOpt, true, cacheResult,
                                                          queryFactory.queryWorkUnit(), true, isActivityCodeSigned());
    }
    void addXrefByName(IPropertyTree &reply, const StringAttr &name) const
    {
        if (name.isEmpty())
            return;
        Owned<const IResolvedFile> file(lookup(name, true, false));
        if (file)
            addXrefFileInfo(reply, *file);
    }

    StringAttr fileName, indexName;
    Owned<const IResolvedFile> indexFile, dataFile; // null if it was not found
};

} // namespace

IQuirnServerActivityFactory *createQuirnServerDummyActivityFactory(const ActivityNode &node)
{
    return new CQuirnServerDummyActivityFactory(node);
}
