#pragma once

#include "platform/core/text.h"
#include "platform/observe/log.h"
#include "platform/observe/statistics.h"
#include "tests/kit/plainlogger.h"

#include <mutex>
#include <string>

/// Keeps what is logged through it.
class TestLogger : public PlainLogger<IContextLogger>
{
public:
    std::string take() const
    {
        std::lock_guard<std::mutex> block(lock);
        return std::exchange(lines, std::string());
    }

    void CTXLOGva(const LogMsgCategory &, LogMsgCode, const char *format, va_list args) const override
    {
        StringBuffer line;
        line.appendFormatV(format, args);
        std::lock_guard<std::mutex> block(lock);
        lines.append(line.text()).append("\n");
    }
    void logOperatorExceptionVA(IException *, const char *, unsigned, const char *, va_list) const override {}
    void noteStatistic(StatisticKind, uint64_t) const override {}
    void setStatistic(StatisticKind, uint64_t) const override {}
    void mergeStats(unsigned, const CRuntimeStatisticCollection &) const override {}
    const CRuntimeStatisticCollection &queryStats() const override { return statistics; }

private:
    mutable std::mutex lock;
    mutable std::string lines;
    CRuntimeStatisticCollection statistics{edgeStatistics};
};

/// The code of the error that a call throws; -1 when it throws none.
template <class F> int codeOf(F call)
{
    try {
        call();
    } catch (IException *e) {
        Owned<IException> caught(e);
        return e->errorCode();
    }
    return -1;
}
