#pragma once

// The kinds of junctions. Only this library uses this header.

#include "platform/streams/strandorder.h"
#include "platform/streams/strands.h"

struct JunctionOptions
{
    quirnmem::IRowManager &rowManager;
    unsigned blockSize;
    bool isGrouped = false;
};

/// Creates a junction from 1 input to n outputs. If there is an order, each output reports its blocks to it. The
/// callbacks may be null.
IStrandJunction *createSplitter(const JunctionOptions &options, unsigned numOutputs, StrandOrder *order,
                                IOrderedCallbackCollection *callbacks);
/// Creates a junction from n sources to n outputs. It removes the end-of-section markers and reports them to the order.
IStrandJunction *createSectionReader(unsigned numStreams, bool isGrouped, StrandOrder *order,
                                     IOrderedCallbackCollection *callbacks);

enum class CollectOrder
{
    asTheyCome,
    byMarkers, // one section of each input in turn, as the inputs mark them
    byOrder    // as the StrandOrder of the branch says
};
/// Creates a junction from n inputs to 1 output.
IStrandJunction *createCollector(const JunctionOptions &options, unsigned numInputs, CollectOrder collectOrder,
                                 StrandOrder *order);
