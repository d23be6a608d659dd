// Workunits that hold the statistics of single runs. Any client may ask for one, and nobody takes it away: they go when
// they are old, or many. The store lists them by their ids, which begin with the time.
#pragma once

#include "platform/core/types.h"

void noteStatsWorkUnit(const char *wuid);

/// One process of the cluster at a time; the others do nothing. Throws what the store throws.
void removeStatsWorkUnits(unsigned olderThanSeconds = 24 * 3600, unsigned mostKept = 2000);
