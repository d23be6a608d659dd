// Reads the Unicode character database, and writes a flat file and two indexes for characters.cpp.
#include "characters.h"

QUIRN_QUERY
{
    query.beginGraph("file");
    STEPS(CsvRead("/usr/share/unicode/UnicodeData.txt", ";", 0, character), DiskWrite("characters::all"));

    query.beginGraph("indexes");
    const auto all = STEPS(DiskRead("characters::all", character, placed), Split);
    all >> STEPS(Sort("name"), IndexWrite("characters::by_name", byName));
    all >> STEPS(Sort("code"), IndexWrite("characters::by_code", byCode));
};
