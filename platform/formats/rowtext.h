#pragma once

// Converts single rows to XML and JSON, and back.

#include "platform/core/types.h"

struct IEngineRowAllocator;
struct IOutputMetaData;
struct IXmlToRowTransformer;

/// Returns "<Row>...</Row>". Free the text with rtlFree.
void convertRowToXML(unsigned &length, char *&text, IOutputMetaData &meta, const void *row, unsigned flags);
/// Returns "{...}". Free the text with rtlFree.
void convertRowToJSON(unsigned &length, char *&text, IOutputMetaData &meta, const void *row, unsigned flags);

// These read the fields from the children of the root. They return a new row, or null if the transformer skipped it.
const void *createRowFromXml(IEngineRowAllocator *allocator, unsigned length, const char *utf8,
                             IXmlToRowTransformer *transformer, bool stripWhitespace);
const void *createRowFromJson(IEngineRowAllocator *allocator, unsigned length, const char *utf8,
                              IXmlToRowTransformer *transformer, bool stripWhitespace);
