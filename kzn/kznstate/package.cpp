#include "kzn/kznstate/package.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "platform/core/error.h"
#include "platform/threads/lock.h"

namespace {

/// Gives queries their environment. Logical files cannot be resolved yet, and every use of one says so.
class CQuirnPackageNode : public CPackageNodeOf<IQuirnPackage>
{
public:
    using CPackageNodeOf::CPackageNodeOf;

    const IResolvedFile *lookupFileName(const char *fileName, bool, bool, bool, IConstWorkUnit *, bool,
                                        bool) const override
    {
        refuse(fileName);
    }
    IQuirnWriteHandler *createWriteHandler(const char *fileName, bool, bool, const StringArray &, IConstWorkUnit *,
                                           bool) const override
    {
        refuse(fileName);
    }
    IPTreeIterator *getInMemoryIndexInfo(const IPropertyTree &) const override { return nullptr; }
    void setHash(hash64_t newHash) override { hash = newHash; }

    RecordTranslationMode getSysFieldTranslationEnabled() const override { return fieldTranslationEnabled; }
    void checkPreload() override {}

private:
    [[noreturn]] static void refuse(const char *fileName)
    {
        throwErrorf(MSGAUD_operator, 1410, "Could not resolve filename %s: this build has no access to logical files",
                    fileName);
    }
};

using CRootPackage = CResolvedPackage<CQuirnPackageNode>;

} // namespace

const IQuirnPackage &queryRootQuirnPackage()
{
    static Singleton<CRootPackage> root;
    return *root.query([] {
        auto *package = new CRootPackage(topology.get());
        package->setHash(0); // a query has the same hash on every node, whatever its configuration
        package->resolveBases(nullptr);
        return package;
    });
}
