// Reads what circle_a_data writes, and that one reads this one's file.
#include <querylib.h>

static const RowFormat number("unsigned4 n");

QUIRN_HELPER(2, DiskRead("circle::a", number, number))
QUIRN_HELPER(3, DiskWrite("circle::b", number))
QUIRN_PROCESS("graph1")
