// Returns the orders of the parameter `buyer`.
#include "orders.h"

struct ByBuyer : IndexRead
{
    ByBuyer() : IndexRead("orders::by_buyer", byBuyer, order) { fromRequest("buyer", buyer); }
    void choose(Conditions &conditions) override { conditions.equals("buyer", buyer); }
    std::string buyer;
};

QUIRN_QUERY { STEPS(ByBuyer, QueryResult("Orders")); };
