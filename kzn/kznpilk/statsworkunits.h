// Workunits that hold the statistics of single runs. Any client may ask for one, and no client removes it. So they are
// removed when they are old, or when there are too many. The store lists them by their ids, which begin with the time.
#pragma once

void noteStatsWorkUnit(const char *wuid);

/// Only one process of the cluster does this at a time, and the others do nothing. Passes on errors of the store.
void removeStatsWorkUnits(unsigned olderThanSeconds = 24 * 3600, unsigned mostKept = 2000);
