#pragma once

#include "platform/core/types.h"

struct IOutputMetaData;
struct IXmlToRowTransformer;

/// Whether these are whole rows back to back, in the stored form of the rows that the transformer makes. False also for
/// a transformer of the query's own, whose format nobody knows. Rows from outside are asked about before query code
/// reads them.
bool rtlAreWholeRows(IXmlToRowTransformer *transformer, size32_t length, const void *data);

/// Rows of the one can be read as rows of the other: the same types in the same order. The names do not matter.
bool rtlSameRows(IOutputMetaData *left, IOutputMetaData *right);
