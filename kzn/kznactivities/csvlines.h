#pragma once

#include "platform/core/types.h"

class CSVSplitter;
class IConstWorkUnit;
class IResolvedFile;
class RtlRecord;
struct ICsvParameters;
struct IHVundCsvReadArg;

/// Returns the greatest length of a CSV line in bytes. The workunit may be null.
size32_t readMaxCsvRowSize(const IConstWorkUnit *workunit);
/// Initialises the splitter with the separators from the file's description, or else with those of the query. The file
/// may be null.
void initSplitter(CSVSplitter &splitter, unsigned maxColumns, ICsvParameters *parameters, const IResolvedFile *file);
/// Returns the fields that the columns become in their order, or null if the query has own code for the columns.
const RtlRecord *queryCsvFields(IHVundCsvReadArg &helper);
