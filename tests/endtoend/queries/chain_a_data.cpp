// The index that queries read.
#include "chain.h"

QUIRN_HELPER(2, CsvRead("b.list", ",", 1, line))
QUIRN_HELPER(3, CsvRead("a.csv", ",", 1, word))
QUIRN_HELPER(4, JoinRows(line, word, "id", both))
QUIRN_HELPER(5, Append)
QUIRN_HELPER(6, Sort(line, "id"))
QUIRN_HELPER(7, IndexWrite("chain::by_id", byId, line))
QUIRN_PROCESS("graph1")
