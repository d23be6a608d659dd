#pragma once

// Made data that looks like real data, and requests that find something in it: the same each time.

#include "bench/databases.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <vector>

inline uint64_t below(uint64_t n)
{
    static uint64_t number = 0;
    return mix(number++) % n;
}
/// Few are frequent, many are rare. The lower the exponent, the more even.
inline uint64_t skewed(uint64_t n, double exponent)
{
    const double place = double(below(1 << 30)) / (1 << 30);
    return std::min<uint64_t>(n - 1, uint64_t(std::exp(std::pow(place, exponent) * std::log(double(n) + 1)) - 1));
}

inline std::vector<std::string> makeNames(size_t count)
{
    static const char *const syllables[] = {"ba",  "ri",  "to",  "mel", "an", "dor", "si", "ka",
                                            "ver", "lin", "mo",  "shu", "pe", "gu",  "en", "ost",
                                            "wa",  "fri", "cho", "de",  "lé", "ñu",  "rø", "ter"};
    std::set<std::string> names;
    while (names.size() < count) {
        std::string name;
        for (uint64_t left = 2 + below(3); left--;)
            name += syllables[below(std::size(syllables))];
        names.insert(name);
    }
    std::vector<std::string> mixed(names.begin(), names.end());
    for (size_t i = mixed.size(); i > 1; --i)
        std::swap(mixed[i - 1], mixed[below(i)]);
    return mixed;
}

struct Request
{
    std::vector<std::pair<const char *, std::string>> values;
    std::string query() const // as a part of a URL
    {
        std::string text;
        char code[4];
        for (const auto &[name, value] : values) {
            text.append(text.empty() ? "?" : "&").append(name).append("=");
            for (const unsigned char c : value) {
                snprintf(code, sizeof(code), "%%%02X", c);
                text += code;
            }
        }
        return text;
    }
};
using Requests = std::map<std::string, std::vector<Request>>; // by the name of their query
