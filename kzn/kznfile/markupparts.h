#pragma once

#include "platform/formats/markupparse.h"

class IDirectStreamReader;

/// New. Selects elements from XML or JSON files, each part of which is a document. Offsets are those of the stream; it
/// and the select object are borrowed. `noRoot`, `keepContents`: as in markupparse.h.
IXMLParse *createMarkupPartsParse(IDirectStreamReader &stream, bool isJson, const char *path, IXMLSelect &select,
                                  bool noRoot, bool keepContents);
