#include <querylib.h>

static const RowFormat report("string shop; string day; string people"); // no people: nobody counted them
static const RowFormat visit("string shop; string day; unsigned4 people; unsigned1 counted");
static const RowFormat
    daily("string shop; string day; unsigned8 people; unsigned4 counted; unsigned4 most; real8 mean");
static const RowFormat shop("string id; string name; int1 floor");
static const RowFormat best("string shop; string name; string floor; string day; unsigned4 most; real8 mean");

struct Counted : CVundArgOf<IHVundProjectArg>
{
    Counted() : CVundArgOf(visit) {}
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        const RtlDynRow given = report.read(row);
        const std::string_view people = given.getText(2);
        return visit.write(out).put(given.getText(0)).put(given.getText(1)).put(people).put(!people.empty()).finish();
    }
};

QUIRN_HELPER(2, RequestRows(report, "visits"))
QUIRN_HELPER(3, Counted)
QUIRN_HELPER(4, TotalsBy(visit, "shop, day", daily, "most = highest people, mean = people / counted"))
QUIRN_HELPER(5, BestOf(daily, "shop", "-mean, day"))
QUIRN_HELPER(6, RequestRows(shop, "shops"))
QUIRN_HELPER(7, JoinRows(daily, shop, "shop = id", best, JFleftouter))
QUIRN_HELPER(8, Sort(best, "shop"))
QUIRN_RESULT(9, 0, "BestDays", best)
QUIRN_PROCESS("graph1")
