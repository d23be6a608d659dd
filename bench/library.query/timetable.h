// What data.cpp writes of the buses to the library. Places are in metres, times in minutes after midnight.
#include <querylib.h>

static const RowFormat stop("unsigned4 id; string name; unsigned4 y; unsigned4 x"),
    trip("unsigned4 id; string line; string goal"),
    call("unsigned4 trip; unsigned1 seq; unsigned4 stop; unsigned2 arrival; unsigned2 minute"),
    stopById("bigunsigned4 id; payload: string name"), stopByPlace("bigunsigned4 y; bigunsigned4 x; bigunsigned4 id"),
    tripById("bigunsigned4 id; payload: string line; string goal"),
    callByMinute("bigunsigned4 stop; bigunsigned2 minute; bigunsigned4 trip; payload: unsigned1 seq"),
    callByTrip("bigunsigned4 stop; bigunsigned4 trip; payload: unsigned1 seq; unsigned2 arrival");

/// What leaves the request's `stop` from the minute `from` on.
struct Leaving : IndexRead
{
    Leaving() : IndexRead("library::calls_by_minute", callByMinute, callByMinute)
    {
        fromRequest("stop", stop);
        fromRequest("from", from);
    }
    void choose(Conditions &conditions) override { conditions.equals("stop", stop).between("minute", from, 9999); }
    int64_t stop = 0, from = 0;
};
