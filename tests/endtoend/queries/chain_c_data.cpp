// Finds the lines by their places, and writes them longer.
#include "chain.h"

QUIRN_HELPER(2, CsvRead("c.csv", ",", 1, word))
QUIRN_HELPER(3, FindLine(word, both))
QUIRN_HELPER(4, Append)
QUIRN_HELPER(5, DiskWrite("chain::longer", line))
QUIRN_PROCESS("graph1")
