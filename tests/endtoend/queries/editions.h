// Rows that say of which edition they are.
#include <querylib.h>

static const RowFormat issue("unsigned4 n; unsigned4 edition");
static const RowFormat placed("unsigned4 n; unsigned4 edition; unsigned8 place @fileposition");
static const RowFormat byNumber("bigunsigned4 n; payload: unsigned4 edition; bigunsigned8 place @fileposition");
