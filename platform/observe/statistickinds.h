// The properties of each statistic kind. Only the sources of this folder use it.
#pragma once

#include "platform/observe/statistics.h"

#include <array>

namespace observe {
struct KindInfo
{
    const char *name; // without the "St"
    StatisticMeasure measure;
    StatsMergeAction merge;
    StatisticKind partner; // the kind that has the same measure in cycles or in time; StKindCount: there is none
};
extern const std::array<KindInfo, StKindCount> kindTable;

inline const KindInfo &queryKind(StatisticKind kind)
{
    REQUIRE(kind < StKindCount);
    return kindTable[kind];
}
} // namespace observe
