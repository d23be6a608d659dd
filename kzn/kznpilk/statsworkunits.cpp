#include "kzn/kznpilk/statsworkunits.h"
#include "platform/store/backend.h"
#include "platform/store/storepath.h"
#include "platform/workunit/workunit.h"

#include <atomic>
#include <ctime>
#include <string>

void noteStatsWorkUnit(const char *wuid)
{
    const std::string entry = collectionEntry("StatsWorkUnits/WorkUnit", wuid);
    const MemoryBuffer nothing;
    const StoreWrite write{entry.c_str(), -1, &nothing};
    getStoreBackend()->write(&write, 1, false);
    static std::atomic<unsigned> noted{0};
    if (constexpr unsigned mostBetweenRemovals = 256; ++noted % mostBetweenRemovals == 0)
        removeStatsWorkUnits();
}

/// Returns the lowest id that a workunit made at that moment could have.
static std::string firstIdOf(time_t moment)
{
    tm utc;
    char text[32];
    strftime(text, sizeof(text), "wu-%Y%m%dT%H%M%S", gmtime_r(&moment, &utc));
    return text;
}

void removeStatsWorkUnits(unsigned olderThanSeconds, unsigned mostKept)
{
    constexpr unsigned mostAtOnce = 1000; // other processes want to write, too
    Owned<IStoreBackend> store = getStoreBackend();
    StringArray entries;
    store->list("StatsWorkUnits", entries);
    if (!entries.length())
        return;
    Owned<IRemoteConnection> turn;
    try {
        turn.take(querySDS().connect("StatsRemoval", 0, StoreModeWrite | StoreModeCreate | StoreModeEphemeral, 0));
    } catch (IStoreLockTimeout *e) {
        e->Release();
        return;
    }
    const std::string end = firstIdOf(time(nullptr) - time_t(olderThanSeconds));
    Owned<IWorkUnitFactory> workunits(getWorkUnitFactory());
    for (unsigned i = 0; i < entries.length() && i < mostAtOnce; ++i) {
        const std::string wuid = getEntryKey(entries.item(i));
        if (wuid >= end && entries.length() - i <= mostKept)
            return;
        workunits->remove(wuid.c_str());
        const StoreWrite forget{entries.item(i), -1, nullptr};
        store->write(&forget, 1, false);
    }
}
