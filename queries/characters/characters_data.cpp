// Reads the Unicode character database, and writes a flat file and two indexes for characters.cpp.
#include "characters.h"

QUIRN_HELPER(2, CsvRead("/usr/share/unicode/UnicodeData.txt", ";", 0, character))
QUIRN_HELPER(3, DiskWrite("characters::all", character))

QUIRN_HELPER(5, DiskRead("characters::all", character, placed))
QUIRN_HELPER(6, Split(placed, 2))
QUIRN_HELPER(7, Sort(placed, "name"))
QUIRN_HELPER(8, IndexWrite("characters::by_name", byName, placed))
QUIRN_HELPER(9, Sort(placed, "code"))
QUIRN_HELPER(10, IndexWrite("characters::by_code", byCode, placed))
QUIRN_PROCESS("file", "indexes")
