#include "platform/core/hash.h"
#include "platform/workunit/handle.h"
#include "platform/workunit/stored.h"

namespace {
/// Appends an id such as "wu-20261225T101500-k3f9".
StringBuffer &appendNewId(StringBuffer &out)
{
    constexpr const char *digits = "0123456789abcdefghijklmnopqrstuvwxyz";
    time_t now = time(nullptr);
    tm utc;
    char text[32];
    strftime(text, sizeof text, "wu-%Y%m%dT%H%M%S-", gmtime_r(&now, &utc));
    out.append(text);
    for (int i = 0; i < 4; i++)
        out.append(digits[randomBelow(36)]);
    return out;
}

void begin(IPropertyTree &tree, const char *id, const char *user)
{
    tree.setAttribute("@id", id);
    tree.setAttribute("@user", user && *user ? user : nullptr);
    tree.writeInt("@state", WUStateNew);
}

/// Returns a new reference to a locked workunit. Takes ownership of the tree.
IWorkUnit *storeNew(IPropertyTree *taken, const char *user)
{
    Owned<IPropertyTree> tree(taken);
    for (;;) {
        StringBuffer id;
        begin(*tree, appendNewId(id).text(), user);
        if (StoredWorkUnit::create(id.text(), copyPTree(tree.get())))
            return StoredWorkUnit::open(id.text())->lockForUpdate();
    }
}

class Factory final : public CInterfaceOf<IWorkUnitFactory>
{
public:
    IConstWorkUnit *open(const char *wuid) override
    {
        Owned<StoredWorkUnit> state = StoredWorkUnit::open(wuid);
        return state ? new WorkUnitHandle(*state, false) : nullptr;
    }
    IWorkUnit *openForUpdate(const char *wuid) override
    {
        Owned<StoredWorkUnit> state = StoredWorkUnit::open(wuid);
        return state ? state->lockForUpdate() : nullptr;
    }
    IWorkUnit *create(const char *application, const char *user) override
    {
        Owned<IPropertyTree> tree(createPTree("WorkUnit"));
        tree->setAttribute("@application", application);
        return storeNew(tree.detach(), user);
    }
    bool remove(const char *wuid) override { return StoredWorkUnit::remove(wuid); }
};
} // namespace

IWorkUnitFactory *getWorkUnitFactory() { return new Factory; }

StringBuffer addQueryWorkUnit(StoreWrites &writes, const IConstWorkUnit &query, const char *user)
{
    StringBuffer id;
    Owned<IPropertyTree> tree(query.getTree());
    for (const char *part : {"Statistics", "Exceptions"})
        while (tree->remove(part)) {
        }
    begin(*tree, appendNewId(id).text(), user);
    StoredWorkUnit::addNew(writes, id.text(), tree.detach());
    return id;
}
