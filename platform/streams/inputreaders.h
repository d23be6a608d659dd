#pragma once

// Streams that regroup or sort what they read. The input is borrowed: the activity starts and stops it, so stop does
// nothing here. Reading begins with the first row that is asked for.

#include "platform/streams/streams.h"

class ICompare;
class ISortAlgorithm;

IRowStream *createSortedInputReader(IEngineRowStream *input, ISortAlgorithm *taken); // all rows, ungrouped
IRowStream *createDegroupedInputReader(IEngineRowStream *input);
/// The input is sorted; its own group ends are ignored. A null stands between rows that differ.
IRowStream *createGroupedInputReader(IEngineRowStream *input, const ICompare *compare);
IRowStream *createSortedGroupedInputReader(IEngineRowStream *input, const ICompare *compare, ISortAlgorithm *taken);
