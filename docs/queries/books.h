// The rows and the index that books_data.cpp writes and books.cpp reads.
#include <querylib.h>

static const RowFormat book("string title; string author; unsigned2 year");
static const RowFormat byAuthor("string40 author; payload: string title; unsigned2 year");
