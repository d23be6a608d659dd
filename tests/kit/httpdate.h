#pragma once

#include <cstdlib>
#include <ctime>
#include <gtest/gtest.h>
#include <string>

constexpr size_t dateFieldLength = 37;

/// Removes the "Date" fields of HTTP replies, so that tests can compare the rest. The dates have to be the present
/// time.
inline std::string withoutDates(std::string replies)
{
    for (size_t at; (at = replies.find("\r\nDate: ")) != replies.npos;) {
        tm date{};
        const char *end = strptime(replies.c_str() + at, "\r\nDate: %a, %d %b %Y %H:%M:%S GMT", &date);
        EXPECT_TRUE(end && size_t(end - replies.c_str()) == at + dateFieldLength) << replies;
        EXPECT_LE(std::abs(timegm(&date) - time(nullptr)), 30) << replies;
        replies.erase(at, dateFieldLength);
    }
    return replies;
}
