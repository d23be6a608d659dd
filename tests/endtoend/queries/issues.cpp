// A library that returns all rows of a file.
#include <querylib.h>

static const RowFormat issue("unsigned4 n; unsigned4 edition");

QUIRN_HELPER(2, DiskRead("editions::all", issue, issue))
QUIRN_HELPER(3, GraphOutput(issue, 0))
QUIRN_PROCESS("graph1")
