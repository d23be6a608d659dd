// The next 20 buses that leave the `stop` from the minute `from` on.
#include "timetable.h"

static const RowFormat departure("unsigned2 minute; unsigned4 trip; string line; string goal");

struct NextTwenty : Leaving
{
    uint64_t getChooseNLimit() override { return 20; }
};
struct Trips : KeyedJoin
{
    Trips() : KeyedJoin(callByMinute, "library::trips", tripById, departure) {}
    void choose(Conditions &conditions, const void *row) override
    {
        conditions.equals("id", callByMinute.read(row).getUInt(2));
    }
};

QUIRN_HELPER(2, NextTwenty)
QUIRN_HELPER(3, Trips)
QUIRN_RESULT(4, 0, "Departures", departure)
QUIRN_PROCESS("graph1")
