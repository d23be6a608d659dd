/*
 * Gives keyed joins one shared, stateless object for an index read with nothing to read: getters
 * return null, merging adds no filter, and asking for the activity or remote id throws.
 */
#include "kzn/kznplan/indexreadinfo.h"
#include "kzn/kzn/errors.h"

namespace {

class CDummyIndexReadInfo : public IIndexReadActivityInfo
{
public:
    IKeyArray *getKeySet() const override { return nullptr; }
    const IResolvedFile *getVarFileInfo() const override { return nullptr; }
    ITranslatorSet *getTranslators() const override { return nullptr; }
    void mergeSegmentMonitors(IIndexReadContext *) const override {}
    IQuirnServerActivity *queryActivity() override { throwInternalError(); }
    const RemoteActivityId &queryRemoteId() const override { throwInternalError(); }
};

} // namespace

IIndexReadActivityInfo &queryDummyIndexReadInfo()
{
    // Built on the first call, and the same for all callers.
    static CDummyIndexReadInfo info;
    return info;
}
