// Returns the orders of the parameter `buyer`.
#include "orders.h"

struct ByBuyer : IndexRead
{
    ByBuyer() : IndexRead("orders::by_buyer", byBuyer, order) { fromRequest("buyer", buyer); }
    void choose(Conditions &conditions) override { conditions.equals("buyer", buyer); }
    std::string buyer;
};

QUIRN_HELPER(2, ByBuyer)
QUIRN_RESULT(3, 0, "Orders", order)
QUIRN_PROCESS("graph1")
