#include "kzn/kznpilk/cataloguechanges.h"
#include "platform/store/catalogue.h"

void CatalogueChanges::update()
{
    entries.clear();
    areAllKnown = false;
    latest = {};
    try {
        const SessionId session = querySessionManager().queryOwnSession();
        if (!session)
            return;
        if (session != seen.session) {
            latest = {session, getToldChange()};
            return;
        }
        StoreChanges changes;
        StoreMoment change = seen.change;
        areAllKnown = getStoreBackend()->changesSince(change, changes);
        latest = {session, change};
        for (const StoreChangeRow &change : changes)
            entries.insert(change.path.get());
    } catch (IPilkClient_Exception *e) { // the code that asks for the files will notice the failure
        e->Release();
    }
}

bool CatalogueChanges::mayConcern(const char *file) const
{
    if (!areAllKnown)
        return true;
    CDfsLogicalFileName name;
    name.set(file);
    for (DfsBranch branch : {DXB_PlainFile, DXB_SuperFile}) {
        StringBuffer entry;
        if (entries.count(name.makeFullnameQuery(entry, branch, false).text()))
            return true;
    }
    return false;
}
