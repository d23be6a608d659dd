#include "platform/workunit/graphcache.h"

bool workunitGraphCacheEnabled = true;
