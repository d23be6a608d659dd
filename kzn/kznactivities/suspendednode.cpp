#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznactivities/activities.h"
#include "kzn/kznactivities/factory.h"
#include "kzn/kznfile/fileioarray.h"
#include "kzn/kznplan/nodefiles.h"
#include "platform/index/keyindex.h"
#include "platform/observe/log.h"

namespace {

/// Keeps the files of a node open while its query is suspended.
class CQuirnDummyActivityFactory final : public CAgentActivityFactory
{
public:
    explicit CQuirnDummyActivityFactory(const ActivityNode &node) : CAgentActivityFactory(node, allStatistics, "")
    {
        if (node.isSpill() || writesFile(kind) || areFilesDynamic())
            return;
        try {
            openFiles(node);
        } catch (IException *e) {
            Owned<IException> failure(e);
            logOperatorError("SUSPENDED QUERY File error = %s", messageOf(*e).c_str());
        }
    }
    IQuirnAgentActivity *createActivity(AgentContextLogger &, IQuirnQueryPacket *) const override
    {
        throwInternalError();
    }

private:
    void openFiles(const ActivityNode &node)
    {
        const unsigned channel = queryFactory.queryChannel();
        auto isOptional = [&](const char *path) { return pretendAllOpt || node.tree.readBool(path); };
        if (const char *name = queryNodeIndexName(node.tree, kind)) {
            const bool isOpt = isOptional("att[@name='_isIndexOpt']/@value");
            indexfile = findFile(name, isOpt);
            if (indexfile)
                keyArray.take(indexfile->getKeyArray(isOpt, channel));
        }
        if (const char *name = queryNodeFileName(node.tree, kind)) {
            const bool isOpt = isOptional("att[@name='_isOpt']/@value");
            datafile = findFile(name, isOpt);
            if (datafile)
                fileArray.take(datafile->getIFileIOArray(isOpt, channel));
        }
    }

    // These are null if the node has no such file
    Owned<const IResolvedFile> indexfile;
    Owned<IKeyArray> keyArray;
    Owned<IFileIOArray> fileArray;
};

} // namespace

AgentActivityCreator *const createQuirnDummyActivityFactory = createFactory<CQuirnDummyActivityFactory>;
