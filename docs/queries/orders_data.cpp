// Writes the index of one addition, whose number is in the environment.
#include "orders.h"

static const char *const given = getenv("ADDITION");
static const std::string number = given ? given : "1";
static const std::string input = "queries/orders/orders-" + number + ".csv";
static const std::string output = "orders-" + number + "::by_buyer";

QUIRN_QUERY { STEPS(CsvRead(input.c_str(), ",", 1, order), Sort("buyer"), IndexWrite(output.c_str(), byBuyer)); };
