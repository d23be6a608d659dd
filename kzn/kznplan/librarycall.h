#pragma once

#include "platform/core/containers.h"

class IPropertyTree;

/// The name of a library's graph that its callers run.
constexpr const char *libraryGraphName = "graph1";

/// One call of a query library, as the calling graph describes it.
struct LibraryCallFactoryExtra
{
    UnsignedArray outputs; // the library's outputs that are read, in the order of the call's outputs
    StringAttr libraryName;
    StringAttr embeddedGraphName;
    unsigned interfaceHash = 0;
    bool embedded = false; // it calls a graph of the calling query itself
};

LibraryCallFactoryExtra describeCall(const IPropertyTree &node);

/// An additional interface of the factories of library calls.
class ILibraryCallFactory
{
public:
    virtual const LibraryCallFactoryExtra &queryCall() const = 0;

protected:
    ~ILibraryCallFactory() = default;
};
