// Counts the orders of the last `days` days.
#include <querylib.h>

#include <ctime>

static const RowFormat order("string day; string item");
static const RowFormat total("unsigned4 orders");

/// Returns the date that many days before today, such as "2024-02-29".
static std::string dateBefore(uint64_t days)
{
    const time_t now = time(nullptr);
    tm date;
    localtime_r(&now, &date);
    date.tm_mday -= int(std::min<uint64_t>(days, 100000));
    date.tm_hour = 12; // not every day has 24 hours, but each has a noon
    date.tm_isdst = -1;
    mktime(&date);
    char text[20];
    strftime(text, sizeof(text), "%F", &date);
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
