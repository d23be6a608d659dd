// Writes the edition that stands in a file: the rows in the order of that, and an index with their places.
#include "editions.h"

QUIRN_HELPER(2, CsvRead("./edition.csv", ",", 0, issue))
QUIRN_HELPER(3, DiskWrite("editions::all", issue))

QUIRN_HELPER(5, DiskRead("editions::all", issue, placed))
QUIRN_HELPER(6, Sort(placed, "n"))
QUIRN_HELPER(7, IndexWrite("editions::by_number", byNumber, placed))
QUIRN_PROCESS("file", "index")
