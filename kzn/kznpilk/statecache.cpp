#include "kzn/kznpilk/statecache.h"

void releaseQuirnStateCache() {} // nothing is read from the cluster store yet
