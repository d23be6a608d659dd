#pragma once

#include "platform/core/types.h"

class CSVSplitter;
class IConstWorkUnit;
class IResolvedFile;
struct ICsvParameters;

/// Bytes that a line of CSV may have. The workunit may be null.
size32_t readMaxCsvRowSize(const IConstWorkUnit *workunit);
/// With the signs that the file's description gives, else those of the query. The file may be null.
void initSplitter(CSVSplitter &splitter, unsigned maxColumns, ICsvParameters *parameters, const IResolvedFile *file);
