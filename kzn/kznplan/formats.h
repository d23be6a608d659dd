#pragma once

// The formats of rows as they pass from one activity to the next. An activity that reads a row in another format reads
// memory that does not belong to the row. So the two formats are compared before any run, wherever rows are passed on.

#include "platform/core/refcount.h"

#include <vector>

class ActivityArray;
class IQuirnServerActivityFactory;
struct IOutputMetaData;

using RowFormats = std::vector<Linked<IOutputMetaData>>;

/// Returns the format of the rows that leave an output. Null if the query does not say it.
Linked<IOutputMetaData> getOutputFormat(const IQuirnServerActivityFactory &activity, unsigned output);
/// Returns those of the rows that an activity of the graph gets.
RowFormats getInputFormats(const ActivityArray &graph, const IQuirnServerActivityFactory &activity);

/// Returns whether rows of one format would be misread as the other. What a format does not describe is not compared.
/// The names of fields do not matter.
bool isMisread(IOutputMetaData *given, IOutputMetaData *read);
const char *describeFormat(IOutputMetaData *format);

/// Refuses a call if the rows that it passes to the called graph, or gets from it, have another format than expected.
/// `inputs` has the formats of the rows that the call gets.
void checkCallFormats(const IQuirnServerActivityFactory &call, const RowFormats &inputs, const ActivityArray &called);
