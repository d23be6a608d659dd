// What characters_data.cpp writes and characters.cpp reads.
#include <querylib.h>

static const RowFormat character("string code; string name; string category");
static const RowFormat placed("string code; string name; string category; unsigned8 place @fileposition");
static const RowFormat byName("string88 name; payload: string code; string category");
static const RowFormat byCode("string6 code; payload: string name; string category; bigunsigned8 place @fileposition");
