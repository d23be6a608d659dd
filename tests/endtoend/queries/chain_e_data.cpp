// The beginnings of the lines, in the order of the CSV file.
#include "chain.h"

QUIRN_HELPER(2, CsvRead("e.csv", ",", 0, line))
QUIRN_HELPER(3, DiskWrite("chain::lines", line))
QUIRN_PROCESS("graph1")
