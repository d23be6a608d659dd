/*
 * Finds the closest of several names by counting typing slips. Each call of `compare` lowers the
 * limit when it finds a closer name, so the order matters only between equally close ones, where
 * the first wins. The object keeps views, so the written name and the compared ones must outlive
 * it.
 */
#include "platform/core/misspelt.h"

#include <algorithm>
#include <cctype>
#include <vector>

/// Counts the letters that are missing, superfluous, wrong, or swapped with the next one.
static unsigned countSlips(std::string_view written, std::string_view meant)
{
    // The entry [i][j] is the number of slips between the first i letters of one name and the
    // first j of the other.
    std::vector<std::vector<unsigned>> slips(written.size() + 1, std::vector<unsigned>(meant.size() + 1));
    const auto isSame = [&](size_t i, size_t j) { return tolower(written[i - 1]) == tolower(meant[j - 1]); };
    for (size_t i = 0; i <= written.size(); ++i)
        for (size_t j = 0; j <= meant.size(); ++j) {
            unsigned &least = slips[i][j] = unsigned(i + j);
            if (!i || !j)
                continue;
            least = std::min({slips[i - 1][j] + 1, slips[i][j - 1] + 1, slips[i - 1][j - 1] + !isSame(i, j)});
            // Makes "prot" one slip away from "port", where two wrong letters would count as two.
            if (i > 1 && j > 1 && isSame(i, j - 1) && isSame(i - 1, j))
                least = std::min(least, slips[i - 2][j - 2] + 1);
        }
    return slips.back().back();
}

// Accepts one slip for every three letters, but at most three: for "prot" the limit is 2, so only
// one slip passes. Names of one or two letters get no suggestion.
MeantName::MeantName(std::string_view written) : written(written), least(std::min<size_t>(3, written.size() / 3) + 1) {}

void MeantName::compare(std::string_view name)
{
    // Names need at least as many slips as their lengths differ, so the costly table can be
    // skipped.
    if (std::max(written.size(), name.size()) - std::min(written.size(), name.size()) >= least)
        return; // names from clients can be very long
    const unsigned slips = countSlips(written, name);
    isKnown |= !slips;
    if (slips && slips < least) {
        least = slips;
        meant = name;
    }
}

std::string MeantName::describe() const
{
    std::string text(written);
    return meant.empty() ? text : text.append("; did you mean ").append(meant).append("?");
}
