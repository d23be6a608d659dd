// Joins the flat file to another CSV file, and writes a CSV file that is not in the catalogue.
#include "chain.h"

QUIRN_HELPER(2, DiskRead("chain::longer", line, line))
QUIRN_HELPER(3, CsvRead("b.csv", ",", 1, word))
QUIRN_HELPER(4, JoinRows(line, word, "id", both))
QUIRN_HELPER(5, Append)
QUIRN_HELPER(6, CsvWrite("b.list", ",", "id,text", line))
QUIRN_PROCESS("graph1")
