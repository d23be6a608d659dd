#pragma once

#include "platform/runtime/xmlwriter.h"

/// The shape in which the rows of one result are written.
enum class AdaptiveRoot
{
    NamedArray = 0,
    RootArray = 1,   // "[" rows "]", when a client asked for this result alone
    ExtendArray = 2, // rows, the array around them being somebody else's
    FirstRow = 3     // one row, and nothing after it
};

/// Only JSON has arrays; XML differs with FirstRow alone, whose row is called `tagname` unless that is empty.
IXmlWriter *createAdaptiveRESTWriterExt(AdaptiveRoot model, const char *tagname, unsigned flags, unsigned initialIndent,
                                        IXmlStreamFlusher *flusher, XmlWriterType type);
