#include <querylib.h>

static const RowFormat person("string name; string town; unsigned4 income");
static const RowFormat perTown("string town; unsigned4 people; unsigned8 income");

QUIRN_QUERY { STEPS(RequestRows(person, "people"), TotalsBy("town", perTown, "people = rows"), QueryResult("Towns")); };
