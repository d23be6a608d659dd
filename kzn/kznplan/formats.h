#pragma once

// The formats of rows as they pass from one activity to the next. Whoever reads a row as one of another format reads
// memory that is not the row's, so that each place where rows pass on compares the two before any run.

#include "platform/core/refcount.h"

#include <vector>

class ActivityArray;
class IQuirnServerActivityFactory;
struct IOutputMetaData;

using RowFormats = std::vector<Linked<IOutputMetaData>>;

/// Of the rows that leave an output. Null when the query does not tell it.
Linked<IOutputMetaData> getOutputFormat(const IQuirnServerActivityFactory &activity, unsigned output);

/// What one of them does not tell is not compared. The names of fields do not matter.
bool isMisread(IOutputMetaData *given, IOutputMetaData *read);
const char *describeFormat(IOutputMetaData *format);

/// Refuses a call that gives the called graph other rows than it reads, or reads others than it gives. `inputs`: the
/// formats of the rows that the call gets.
void checkCallFormats(const IQuirnServerActivityFactory &call, const RowFormats &inputs, const ActivityArray &called);
