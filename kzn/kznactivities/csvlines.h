#pragma once

#include "platform/core/types.h"

class CSVSplitter;
class IConstWorkUnit;
class IResolvedFile;
struct ICsvParameters;

/// Returns the greatest length of a CSV line in bytes. The workunit may be null.
size32_t readMaxCsvRowSize(const IConstWorkUnit *workunit);
/// Initialises the splitter with the separators from the file's description, or else with those of the query. The file
/// may be null.
void initSplitter(CSVSplitter &splitter, unsigned maxColumns, ICsvParameters *parameters, const IResolvedFile *file);
