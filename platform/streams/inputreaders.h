#pragma once

// Streams that regroup or sort what they read. They borrow their input. The activity starts and stops the input, so
// `stop` does nothing here. They start to read when the first row is requested.

#include "platform/streams/streams.h"

class ICompare;
class ISortAlgorithm;

IRowStream *createSortedInputReader(IEngineRowStream *input, ISortAlgorithm *taken); // returns all rows, ungrouped
IRowStream *createDegroupedInputReader(IEngineRowStream *input);
/// Groups a sorted input: returns a null between rows that differ. Ignores the group ends of the input.
IRowStream *createGroupedInputReader(IEngineRowStream *input, const ICompare *compare);
IRowStream *createSortedGroupedInputReader(IEngineRowStream *input, const ICompare *compare, ISortAlgorithm *taken);
