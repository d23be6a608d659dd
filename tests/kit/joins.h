#pragma once

// What joins have to return, computed by one nested loop over small generated rows. Rows have the same key if their
// tens are equal.

#include "platform/runtime/activities/flags.h"
#include "platform/runtime/kinds.h"

#include <cstring>
#include <random>
#include <string>
#include <vector>

struct __attribute__((packed)) Row
{
    unsigned id;
    uint64_t trace = 0; // the rows with which it was joined, four digits each: id, counter, flags
};
constexpr const char *joinLayout = "unsigned4 id; unsigned8 trace";
constexpr Row missingLeft{98}, missingRight{99};

inline Row rowOf(const void *data)
{
    Row row;
    memcpy(&row, data, sizeof row);
    return row;
}

inline unsigned keyOf(unsigned id) { return id / 10; }

inline Row joined(Row left, Row right, unsigned counter, unsigned flags)
{
    left.trace = left.trace * 10000 + right.id * 100 + counter % 10 * 10 + flags;
    return left;
}

inline bool isMatch(Row left, Row right) { return (left.id + right.id) % 5 != 0; }

struct JoinCase
{
    VundActivityKind kind;
    unsigned flags = 0, keep = 0, atmost = 0, limit = 0;
    bool useFewTable = false, isSorted = false;
    bool isSkipped(Row right) const { return flags & JFtransformMaySkip && right.id % 4 == 1; }
};

using Rows = std::vector<Row>;
using Groups = std::vector<Rows>;
std::string textOf(const Groups &groups); // in the form that tests/kit/rows.h reads
void sortByKey(Rows &rows);

enum Family
{
    merge,
    lookup,
    all,
    self,
    keyed // joined to an index
};

Family familyOf(VundActivityKind kind);

/// Returns the rows of the output as text, or "ERROR 1408" if there are too many candidates.
std::string joinNested(const JoinCase &join, const Groups &left, const Rows &right);

class Random
{
public:
    unsigned below(unsigned end) { return std::uniform_int_distribution<unsigned>(0, end - 1)(generator); }
    template <class T> T oneOf(std::initializer_list<T> values)
    {
        return values.begin()[below(unsigned(values.size()))];
    }
    Rows rows()
    {
        Rows made(oneOf({0u, 1u, 3u, 8u, 14u}));
        for (Row &row : made)
            row = Row{10 + below(50)};
        return made;
    }

private:
    std::mt19937 generator{4711};
};

constexpr std::initializer_list<unsigned> joinTypes{0,          JFleftouter, JFrightouter, JFleftouter | JFrightouter,
                                                    JFleftonly, JFrightonly, JFtypemask};
