/*
 * Describes by which fields an activity can be sought, and narrows that description to what
 * another input shares. Call init first, because it overwrites what the other methods set.
 */
#include "platform/streams/stepping.h"
#include "platform/runtime/activities/index.h"

#include <algorithm>

void CSteppingMeta::init(ISteppingMeta *from, bool isPostFiltered, unsigned flags, double newPriority)
{
    numFields = from ? from->countFields() : 0;
    fields = from ? from->queryFields() : nullptr;
    compare = from ? from->queryRangeCompare() : nullptr;
    distributed = false;
    postFiltered = isPostFiltered;
    steppedFlags = flags;
    priority = newPriority;
}

void CSteppingMeta::setExtra(IHVundSteppedSourceExtra *extra)
{
    steppedFlags = extra ? extra->getSteppedFlags() : 0;
    priority = extra ? extra->getPriority() : noPriority;
}

void CSteppingMeta::intersect(IInputSteppingMeta *other)
{
    if (!other) {
        numFields = 0;
        return;
    }
    unsigned most = std::min(numFields, other->countFields());
    const SteppedField *theirs = other->queryFields();
    numFields = 0;
    // Only the common leading fields stay, compared by offset and size: (0,4),(4,8) against
    // (0,4),(4,4) leaves one field.
    while (numFields < most && fields[numFields].offset == theirs[numFields].offset &&
           fields[numFields].size == theirs[numFields].size)
        ++numFields;
    postFiltered |= other->isPostFiltered();
    distributed |= other->isDistributed();
    steppedFlags |= other->querySteppedFlags();
    // The lower priority wins. With noPriority (1e200) here and 5 in the other input, the result
    // is 5.
    if (other->hasPriority())
        priority = std::min(priority, other->queryPriority());
}
