#include <querylib.h>

static const RowFormat sale("string day; decimal7_2 price; unsigned4 pieces");
static const RowFormat byDay("string10 day; payload: decimal7_2 price; unsigned4 pieces");
