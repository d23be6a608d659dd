#pragma once

// Single rows as XML and JSON, and back.

#include "platform/core/types.h"

struct IEngineRowAllocator;
struct IOutputMetaData;
struct IXmlToRowTransformer;

/// "<Row>...</Row>"; the text is freed with rtlFree.
void convertRowToXML(unsigned &length, char *&text, IOutputMetaData &meta, const void *row, unsigned flags);
/// "{...}"
void convertRowToJSON(unsigned &length, char *&text, IOutputMetaData &meta, const void *row, unsigned flags);

// The fields are the root's children. A new row, or null when the transformer dropped it.
const void *createRowFromXml(IEngineRowAllocator *allocator, unsigned length, const char *utf8,
                             IXmlToRowTransformer *transformer, bool stripWhitespace);
const void *createRowFromJson(IEngineRowAllocator *allocator, unsigned length, const char *utf8,
                              IXmlToRowTransformer *transformer, bool stripWhitespace);
