#include "kzn/kznstate/packageset.h"
#include "kzn/kznquery/querydll.h"
#include "platform/core/error.h"

Owned<IQuirnQueryPackageManagerSet> globalPackageSetManager;

namespace {

/// Serves no query sets yet: nothing is loaded, so a reload is complete as soon as it is asked for.
class CQuirnPackageSetManager final : public CInterfaceOf<IQuirnQueryPackageManagerSet>
{
public:
    explicit CQuirnPackageSetManager(IQueryDll *taken) : standAloneDll(taken) {}
    void requestReload(bool, bool, bool) override {}
    void load() override {}
    IQueryFactory *lookupLibrary(const char *libraryName, unsigned, const IQuirnContextLogger &) const override
    {
        throwErrorf(1456, "No library available for %s", libraryName);
    }
    unsigned getActivePackageCount() const override { return 0; }

private:
    const Owned<IQueryDll> standAloneDll;
};

} // namespace

IQuirnQueryPackageManagerSet *createQuirnPackageSetManager(IQueryDll *standAloneDll)
{
    return new CQuirnPackageSetManager(standAloneDll);
}
