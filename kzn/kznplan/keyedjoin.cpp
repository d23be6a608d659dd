#include "kzn/kznplan/keyedjoin.h"

KeyedJoinLimits::KeyedJoinLimits(IHVundKeyedJoinArg &helper)
    : candidates(helper.getAtMostLimit() ? helper.getAtMostLimit() : helper.getMatchAbortLimit())
{
    const unsigned flags = helper.getJoinFlags();
    if ((flags & (JFleftonly | JFfetchMayFilter)) == JFleftonly)
        matches = 1; // one match is enough to drop the left row
    else if (!(flags & (JFtransformMaySkip | JFfetchMayFilter)))
        matches = helper.getKeepLimit();
}
