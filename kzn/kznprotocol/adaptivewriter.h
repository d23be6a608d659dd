#pragma once

#include "platform/runtime/textwriters.h"

/// The shape in which the rows of one result are written.
enum class AdaptiveRoot
{
    NamedArray = 0,
    RootArray = 1,   // "[" rows "]", if a client asked for only this result
    ExtendArray = 2, // rows without an array around them, which the caller writes
    FirstRow = 3     // one row, and nothing after it
};

/// Only JSON has arrays. XML differs only with FirstRow: the row is then called `tagname`, unless that is empty.
IXmlWriter *createAdaptiveRESTWriterExt(AdaptiveRoot model, const char *tagname, unsigned flags, unsigned initialIndent,
                                        IXmlStreamFlusher *flusher, XmlWriterType type);
