// The ten stops that are nearest to a place, within two kilometres to each side.
#include "timetable.h"

// Takes the stops in a square around the place from the index, computes their squared distances,
// keeps the ten smallest and only then looks up the names, so at most ten lookups are needed. Box
// and Distance each read the same y and x from the request.
static const RowFormat distant("unsigned4 id; unsigned4 squares"),
    nearest("unsigned4 id; unsigned4 squares; string name");

struct Box : IndexRead
{
    Box() : IndexRead("library::places", stopByPlace, stopByPlace)
    {
        fromRequest("y", y);
        fromRequest("x", x);
    }
    void choose(Conditions &conditions) override
    {
        conditions.between("y", y - 2000, y + 2000).between("x", x - 2000, x + 2000);
    }
    int64_t y = 0, x = 0;
};
struct Distance : CTakesValues<IHVundProjectArg>
{
    Distance() : CTakesValues(distant)
    {
        fromRequest("y", y);
        fromRequest("x", x);
    }
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        const RtlDynRow from = stopByPlace.read(row);
        const int64_t up = from.getInt(0) - y, right = from.getInt(1) - x;
        // The root is left out, as it would not change the order: 300 up and 400 right give
        // 250000. At the corner of the box it is 8000000, which fits into unsigned4.
        return distant.write(out).put(from.getUInt(2)).put(up * up + right * right).finish();
    }
    int64_t y = 0, x = 0;
};
struct Names : KeyedJoin
{
    Names() : KeyedJoin(distant, "library::stops", stopById, nearest) {}
    void choose(Conditions &conditions, const void *row) override
    {
        conditions.equals("id", distant.read(row).getUInt(0));
    }
};

QUIRN_HELPER(2, Box)
QUIRN_HELPER(3, Distance)
QUIRN_HELPER(4, TopRows(distant, "squares, id", 10))
QUIRN_HELPER(5, Names)
QUIRN_RESULT(6, 0, "Stops", nearest)
QUIRN_PROCESS("graph1")
