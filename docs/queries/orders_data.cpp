// Writes the index of one addition, whose number is in the environment.
#include "orders.h"

static const char *const given = getenv("ADDITION");
static const std::string number = given ? given : "1";
static const std::string input = "queries/orders/orders-" + number + ".csv";
static const std::string output = "orders-" + number + "::by_buyer";

QUIRN_HELPER(2, CsvRead(input.c_str(), ",", 1, order))
QUIRN_HELPER(3, Sort(order, "buyer"))
QUIRN_HELPER(4, IndexWrite(output.c_str(), byBuyer, order))
QUIRN_PROCESS("graph1")
