#pragma once

#include "platform/core/text.h"
#include "platform/observe/log.h"
#include "platform/observe/statistics.h"
#include "tests/kit/errors.h"
#include "tests/kit/plainlogger.h"

#include <mutex>
#include <string>

/// Keeps what is logged through it.
class TestLogger : public SilentLogger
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

private:
    mutable std::mutex lock;
    mutable std::string lines;
};
