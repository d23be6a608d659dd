// The next ten buses from the `stop` straight to the stop `to`, from the minute `from` on.
#include "timetable.h"

static const RowFormat ride("unsigned2 minute; unsigned2 arrival; unsigned4 trip"),
    connection("unsigned2 minute; unsigned2 arrival; unsigned4 trip; string line; string goal");

struct Arrival : KeyedJoin
{
    Arrival() : KeyedJoin(callByMinute, "library::calls_by_trip", callByTrip, ride) { fromRequest("to", to); }
    void choose(Conditions &conditions, const void *row) override
    {
        conditions.equals("stop", to).equals("trip", callByMinute.read(row).getUInt(2));
    }
    bool indexMatches(const void *row, const void *call, IVundIndexCallback *) override // it goes there, not from there
    {
        return callByTrip.read(call).getUInt(2) > callByMinute.read(row).getUInt(3);
    }
    int64_t to = 0;
};
struct Trips : KeyedJoin
{
    Trips() : KeyedJoin(ride, "library::trips", tripById, connection) {}
    void choose(Conditions &conditions, const void *row) override
    {
        conditions.equals("id", ride.read(row).getUInt(2));
    }
};

QUIRN_HELPER(2, Leaving)
QUIRN_HELPER(3, Arrival)
QUIRN_HELPER(4, FirstRows(ride, 10))
QUIRN_HELPER(5, Trips)
QUIRN_RESULT(6, 0, "Connections", connection)
QUIRN_PROCESS("graph1")
