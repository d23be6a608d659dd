#pragma once

#include "platform/core/containers.h"

/// The graph of a library that its callers run.
constexpr const char *libraryGraphName = "graph1";

/// One call of a query library, as the calling graph describes it.
struct LibraryCallFactoryExtra
{
    UnsignedArray outputs; // the library's outputs that are read, in the order of the call's own outputs
    unsigned graphid = 0;
    StringAttr libraryName;
    StringAttr embeddedGraphName;
    unsigned interfaceHash = 0;
    bool embedded = false; // a graph of the calling query itself
};

/// What the factories of library calls are besides.
class ILibraryCallFactory
{
public:
    virtual const LibraryCallFactoryExtra &queryCall() const = 0;

protected:
    ~ILibraryCallFactory() = default;
};
