/*
 * Collects what one piece of work logs and measures, for the log, the reply and the tracing span.
 * A line is written at once and, if intercept is on, also kept as a LogItem; CTXLOGl adds finished
 * items to the same list. Statistics go into one collection, while the local cycles of activities
 * also feed a short ranking of the slowest, which getStats and exportStatsToSpan append to their
 * output. The lock crit guards the kept lines and statsLock guards changes to the figures; no
 * method here takes both.
 */
#include "kzn/kznplan/logger.h"
#include "kzn/kzn/errors.h"

#include "kzn/kzn/settings.h"
#include "kzn/kznplan/statistics.h"
#include "platform/core/buffer.h"
#include "platform/observe/blindlog.h"
#include "platform/observe/logline.h"
#include "platform/observe/traceflags.h"
#include "platform/runtime/textwriters.h"

/// The total time is set at the end of the run. It replaces the sum of the activities' times.
static constexpr StatisticsMapping requestStatistics{accumulatedStatistics, StTimeTotalExecute};

// ---- Kept lines ----------------------------------------------------------------------------------------------------

LogItem::LogItem(MemoryBuffer &in)
{
    byte kind;
    const char *storedPrefix, *storedText;
    // This order and these types have to match what serialize appends, since the buffer is read
    // strictly in sequence.
    in.read(kind).read(channel).read(storedPrefix).read(storedText).read(time);
    category = TracingCategory(kind);
    prefix.set(storedPrefix);
    text.set(storedText);
}

void LogItem::serialize(MemoryBuffer &out) const
{
    out.append(byte(category)).append(channel).append(prefix.get()).append(text.get()).append(time);
}

const char *LogItem::getCategoryString(TracingCategory category)
{
    switch (category) {
    case LOG_TRACING:
        return "TRACE";
    case LOG_ERROR:
        return "ERROR";
    case LOG_STATVALUES:
        return "STATVALUES";
    case LOG_CHILDSTATS:
        return "CHILDSTATS";
    case LOG_CHILDCOUNT:
        return "CHILDCOUNT";
    }
    // Reached if a deserialized item holds a byte that is none of the categories above.
    return "UNKNOWN";
}

static void writeField(IXmlWriter &writer, const char *name, const StringAttr &value)
{
    if (value.get())
        writer.outputString(value.length(), value.get(), name);
}

void LogItem::writeXML(IXmlWriter &writer) const
{
    StringBuffer seconds;
    // The padding keeps the milliseconds a decimal fraction: 12045 ms gives 12.045, and 5 ms gives
    // 0.005.
    seconds.appendFormat("%u.%03u", time / 1000, time % 1000);
    const char *kind = getCategoryString(category);
    writer.outputBeginNested("Log", true);
    writer.outputString(strlen(kind), kind, "Category");
    writer.outputUInt(channel, sizeof(channel), "Channel");
    writer.outputString(seconds.length(), seconds.text(), "Time");
    writeField(writer, "Prefix", prefix);
    writeField(writer, "Text", text);
    writer.outputEndNested("Log");
}

void LogItem::outputXML(IXmlStreamFlusher &out) const
{
    CommonXmlWriter writer(0);
    writeXML(writer);
    StringBuffer text(writer.length(), writer.str());
    out.takeText(text, true);
}

// ---- The logger ----------------------------------------------------------------------------------------------------

ContextLogger::ContextLogger()
    : start(cycleCount()), ctxTraceLevel(traceLevel),
      stats(requestStatistics, CRuntimeStatisticCollection::Users::oneThread), activeSpan(observe::queryNullSpan())
{
}

ContextLogger::~ContextLogger() = default;

void ContextLogger::CTXLOGva(const LogMsgCategory &cat, LogMsgCode code, const char *format, va_list args) const
{
    // A line that is neither kept nor wanted in the log is dropped here, before its arguments are
    // used.
    if (intercept || isLogWanted())
        IQuirnContextLogger::CTXLOGva(cat, code, format, args);
}

void ContextLogger::keep(TracingCategory category, const char *prefix, const char *text) const
{
    LockScope block(crit);
    // The time is taken under the lock, so the lines that this logger keeps itself are stored in
    // the order of their times.
    const auto ms = unsigned(cyclesToNs(cycleCount() - start) / 1000000);
    log.append(new LogItem(category, prefix, ms, channel, text));
}

void ContextLogger::CTXLOGa(TracingCategory category, const LogMsgCategory &, LogMsgCode, const char *prefix,
                            const char *text) const
{
    if (category == LOG_TRACING) {
        logLine(MCdebug, prefix, text);
    } else {
        // The line already contains the prefix, so it is written without a log context.
        LogContextScope noContext(nullptr);
        DBGLOG("[%s] %s: %s", prefix, LogItem::getCategoryString(category), text);
    }
    if (intercept)
        keep(category, prefix, text);
}

// Builds the text piece by piece, leaving out what is absent. Code 1462 at a.cpp(7) gives "ERROR:
// 1462: a.cpp(7) : " and then the message, followed by the formatted text. Blind work still logs
// the code, but not the message.
void ContextLogger::CTXLOGaeva(IException *e, const char *file, unsigned line, const char *prefix, const char *format,
                               va_list args) const
{
    StringBuffer text("ERROR");
    if (e)
        text.append(": ").append(e->errorCode());
    if (file)
        text.appendFormat(": %s(%u) ", file, line);
    if (e && !isBlind()) // otherwise it may quote the request
        e->errorMessage(text.append(": "));
    if (format)
        appendLogText(*this, text.append(": "), format, args);
    {
        LogContextScope noContext(nullptr);
        logMessage(MCoperatorProgress, 0, "[%s] %s", prefix, text.text());
    }
    if (intercept)
        keep(LOG_ERROR, prefix, text.text());
}

void ContextLogger::CTXLOGl(LogItem *taken) const
{
    LockScope block(crit);
    // The list now owns the item. Its time and channel stay as they are, so times in the list need
    // not ascend.
    log.append(taken);
}

void ContextLogger::outputXML(IXmlStreamFlusher &out) const
{
    LockScope block(crit);
    for (const LogItem *item : log)
        item->outputXML(out);
}

void ContextLogger::writeXML(IXmlWriter &writer) const
{
    LockScope block(crit);
    writer.outputBeginArray("Log");
    for (const LogItem *item : log)
        item->writeXML(writer);
    writer.outputEndArray("Log");
}

// ---- Statistics ----------------------------------------------------------------------------------------------------

void ContextLogger::noteStatistic(StatisticKind kind, uint64_t value) const
{
    // Work notices an abort when it next counts something. The check comes before the lock, and
    // relaxed order is enough because the flag publishes no other data.
    if (aborted.load(std::memory_order_relaxed))
        throwError(errorServerAborted, "Quirn server requested abort for running activity");
    LockScope block(statsLock);
    stats.add(kind, value);
}

void ContextLogger::setStatistic(StatisticKind kind, uint64_t value) const
{
    // Replaces the value instead of adding to it, and does not check for an abort, so it also
    // works after one.
    LockScope block(statsLock);
    stats.set(kind, value);
}

void ContextLogger::reset()
{
    LockScope block(statsLock);
    stats.reset();
    firstRow = 0;
}

void ContextLogger::mergeStats(unsigned activityId, const CRuntimeStatisticCollection &from) const
{
    LockScope block(statsLock);
    stats.merge(from);
    noteIfSlow(activityId, from.get(StCycleLocalExecuteCycles));
}

/// Adds the figures of one activity's run. Requests count only a few of them.
void ContextLogger::addRun(unsigned activityId, const ActivityFigures &run,
                           const CRuntimeStatisticCollection &others) const
{
    LockScope block(statsLock);
    // Keeps the earliest first row, whatever the order in which runs are added: after 500, a run
    // with 300 replaces it, and one with 900 or 0 (no row) does not.
    if (run.firstRow && (!firstRow || run.firstRow < firstRow)) {
        firstRow = run.firstRow;
        stats.mergeValue(StWhenFirstRow, timeStampAt(firstRow));
    }
    stats.add(StTimeTotalExecute, cyclesToNs(run.total));
    stats.add(StCycleLocalExecuteCycles, run.local);
    stats.merge(others);
    noteIfSlow(activityId, run.local);
}

void ContextLogger::noteIfSlow(unsigned activityId, stat_type cycles) const
{
    // Id 0 must not enter the ranking, where it marks a free entry. The caller holds statsLock.
    if (activityId && cycles >= minimumInterestingActivityCycles)
        noteSlowActivity(activityId, cycles);
}

// Inserts into the descending ranking and drops the last entry. With 90, 70, 50, 30, 10 and a new
// 60, place moves from 5 down to 2, 50 and 30 shift back by one, and 10 is lost. An equal value
// goes behind the one already there.
void ContextLogger::noteSlowActivity(unsigned id, stat_type cycles) const
{
    unsigned place = MaxSlowActivities;
    while (place && slowest[place - 1].cycles < cycles)
        --place;
    if (place == MaxSlowActivities)
        return;
    std::move_backward(slowest + place, slowest + MaxSlowActivities - 1, slowest + MaxSlowActivities);
    slowest[place] = {id, cycles};
}

/// Calls visit(id, nanoseconds), beginning with the slowest activity.
template <class F> void ContextLogger::forEachSlowActivity(F visit) const
{
    for (const SlowActivity &activity : slowest) {
        // Entries fill from the front without gaps, so the first free one ends the list.
        if (!activity.id)
            break;
        visit(activity.id, cyclesToNs(activity.cycles));
    }
}

// Puts a comma before each item except the first, and returns the list so that the caller can
// append the item.
static StringBuffer &appendItem(StringBuffer &list) { return list.isEmpty() ? list : list.append(','); }

StringBuffer &ContextLogger::getStats(StringBuffer &out) const
{
    LockScope block(statsLock);
    stats.getText(out);
    StringBuffer ids, times;
    forEachSlowActivity([&](unsigned id, uint64_t ns) {
        appendItem(ids).append(id);
        // Times are formatted for readers here, whereas the span gets plain nanoseconds.
        formatStatistic(appendItem(times), ns, SMeasureTimeNs);
    });
    if (!ids.isEmpty())
        out.appendFormat(" slowestActivities={ ids=[%s] times=[%s] }", ids.text(), times.text());
    return out;
}

void ContextLogger::exportStatsToSpan(bool failed, uint64_t elapsedNs, unsigned memused, unsigned, unsigned) const
{
    if (!activeSpan->isRecording())
        return;
    activeSpan->setStatus(!failed, "");
    activeSpan->setSpanAttribute("time_elapsed", elapsedNs);
    // Converts MiB to bytes, so 3 becomes 3145728. The cast comes first because 4096 MiB would
    // already overflow 32 bits. Zero is not reported.
    if (memused)
        activeSpan->setSpanAttribute("size_peak_row_memory", uint64_t(memused) << 20);
    StringBuffer prefix;
    stats.exportToSpan(activeSpan.get(), prefix);

    StringBuffer ids, times;
    forEachSlowActivity([&](unsigned id, uint64_t ns) {
        appendItem(ids).append(id);
        appendItem(times).append(ns);
    });
    if (!ids.isEmpty()) {
        activeSpan->setSpanAttribute("slowest_activities.ids", ids.text());
        activeSpan->setSpanAttribute("slowest_activities.times", times.text());
    }
}

// ---- The span ------------------------------------------------------------------------------------------------------

void ContextLogger::setActiveSpan(ISpan *span) const
{
    // Null becomes the null span, so the methods below can use activeSpan without a test.
    if (span != activeSpan.get())
        activeSpan.set(span ? span : observe::queryNullSpan());
}

const char *ContextLogger::queryGlobalId() const { return activeSpan->queryGlobalId(); }
const char *ContextLogger::queryLocalId() const { return activeSpan->queryLocalId(); }
const char *ContextLogger::queryCallerId() const { return activeSpan->queryCallerId(); }
NameValueSet *ContextLogger::getSpanContext() const { return activeSpan->getSpanContext(); }
NameValueSet *ContextLogger::getClientHeaders() const { return activeSpan->getClientHeaders(); }
void ContextLogger::setSpanAttribute(const char *name, const char *value) const
{
    activeSpan->setSpanAttribute(name, value);
}
void ContextLogger::setSpanAttribute(const char *name, uint64_t value) const
{
    activeSpan->setSpanAttribute(name, value);
}
