// The orders, and the index that orders_data.cpp writes and orders.cpp reads.
#include <querylib.h>

static const RowFormat order("unsigned4 id; string buyer; string item");
static const RowFormat byBuyer("string20 buyer; payload: unsigned4 id; string item");
