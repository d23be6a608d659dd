/*
 * Turns the settings of a started helper into the limits of one run.
 */
#include "kzn/kznplan/keyedjoin.h"

KeyedJoinLimits::KeyedJoinLimits(IHVundKeyedJoinArg &helper)
    : candidates(helper.getAtMostLimit()), failsWithMore(!candidates), kept(helper.getKeepLimit())
{
    if (failsWithMore)
        candidates = helper.getMatchAbortLimit();
    // With a keep limit of 3, matches becomes 3, but stays 0 (no limit) if a later step may still
    // drop rows.
    const unsigned flags = helper.getJoinFlags();
    if ((flags & (JFleftonly | JFfetchMayFilter)) == JFleftonly)
        matches = 1; // one match is enough to drop the left row
    else if (!(flags & (JFtransformMaySkip | JFfetchMayFilter)))
        matches = kept;
}
