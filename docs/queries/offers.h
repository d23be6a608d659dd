// The offers, and the index that offers_data.cpp writes and offers.cpp reads.
#include <querylib.h>

static const RowFormat offer("unsigned4 id; string category; string title; unsigned4 cents");
static const RowFormat byCategory("string20 category; bigunsigned4 cents; payload: unsigned4 id; string title");
