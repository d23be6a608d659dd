// The beginnings of the lines, in the order of the CSV file.
#include "chain.h"

/// A file whose name is only known while the query runs.
struct Named : DiskWrite
{
    Named() : DiskWrite("chain::named", line) {}
    unsigned getFlags() override { return DiskWrite::getFlags() | VDXvarfilename; }
};

QUIRN_HELPER(2, CsvRead("e.csv", ",", 1, line))
QUIRN_HELPER(3, DiskWrite("chain::lines", line))
QUIRN_HELPER(4, CsvRead("e.csv", ",", 1, line))
QUIRN_HELPER(5, Named)
QUIRN_PROCESS("graph1")
