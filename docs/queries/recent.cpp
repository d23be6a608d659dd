// Counts the orders of the last `days` days.
#include <querylib.h>

#include <ctime>

static const RowFormat order("string day; string item");
static const RowFormat total("unsigned4 orders");

/// Returns the date that many days before today, such as "2024-02-29".
static std::string dateBefore(uint64_t days)
{
    const time_t then = time(nullptr) - 24 * 60 * 60 * std::min<uint64_t>(days, 100000);
    char text[20];
    tm parts;
    strftime(text, sizeof(text), "%F", localtime_r(&then, &parts));
    return text;
}

struct IsRecent : CTakesValues<IHVundFilterArg>
{
    IsRecent() : CTakesValues(order) { fromRequest("days", days); }
    void onStart(const byte *, MemoryBuffer *) override { first = dateBefore(days); }
    bool accepts(const void *row) override { return order.read(row).getText(0) >= first; }
    uint64_t days = 0;
    std::string first;
};

QUIRN_QUERY { STEPS(RequestRows(order, "orders"), IsRecent, Totals(total, "orders = rows"), QueryResult("Recent")); };
