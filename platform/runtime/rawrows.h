#pragma once

#include "platform/core/types.h"

#include <string>
#include <vector>

class RtlRecord;
struct IOutputMetaData;
struct IXmlToRowTransformer;

/// Returns the format of the data if it consists of whole rows, in the stored form of the rows that the transformer
/// makes. Otherwise returns null, also for a query's own transformer, as its format is not known. Rows from outside
/// have to be checked with this before query code reads them.
IOutputMetaData *rtlFormatOfWholeRows(IXmlToRowTransformer *transformer, size32_t length, const void *data);

/// Returns true if rows of one format can be read as rows of the other: they have the same types in the same order.
/// Names do not matter.
bool rtlSameRows(IOutputMetaData *left, IOutputMetaData *right);

/// Returns true if `rows` begin with the fields of `part`. Other names are allowed, but no field of `part` may have the
/// name of another field.
bool rtlBeginsWith(const RtlRecord &rows, const RtlRecord &part);

// ---- Code that is tried before its query is published ---------------------------------------------------------------

/// Returns a row with these values, for texts and for numbers. From then on, rtlCheckRow finds code that reads this row
/// as one of another format. Null: its format is not known.
const byte *rtlTryRow(IOutputMetaData *format, const char *text, const char *number);
/// What the code has done since the last call that may be a mistake. It could go on.
std::vector<std::string> rtlTakeNotes();
/// Adds a note.
void rtlNote(std::string note);
