#pragma once

// The kinds of junctions. Used inside this library alone.

#include "platform/streams/strandorder.h"
#include "platform/streams/strands.h"

struct JunctionOptions
{
    quirnmem::IRowManager &rowManager;
    unsigned blockSize;
    bool isGrouped = false;
};

/// 1 to n. With an order each output tells it of its blocks; the callbacks may be null.
IStrandJunction *createSplitter(const JunctionOptions &options, unsigned numOutputs, StrandOrder *order,
                                IOrderedCallbackCollection *callbacks);
/// n to n for sources: takes the end-of-section markers out and tells the order of them.
IStrandJunction *createSectionReader(unsigned numStreams, bool isGrouped, StrandOrder *order,
                                     IOrderedCallbackCollection *callbacks);

enum class CollectOrder
{
    asTheyCome,
    byMarkers, // sections in turn, as the inputs mark them
    byOrder    // as the branch's order tells
};
/// n to 1.
IStrandJunction *createCollector(const JunctionOptions &options, unsigned numInputs, CollectOrder collectOrder,
                                 StrandOrder *order);
