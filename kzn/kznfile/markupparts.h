#pragma once

#include "platform/formats/markupparse.h"

class IDirectStreamReader;

/// Returns a new parser that selects elements from XML or JSON files. Each part of a file is a document. Offsets are
/// positions in the stream. The stream and the select object are borrowed. For `noRoot` and `keepContents`, see
/// markupparse.h.
IXMLParse *createMarkupPartsParse(IDirectStreamReader &stream, bool isJson, const char *path, IXMLSelect &select,
                                  bool noRoot, bool keepContents);
