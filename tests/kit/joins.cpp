/*
 * Computes the expected result of a join by comparing each left row with the whole right side,
 * which is slow but easy to check against the engine's algorithms. Each left row first gets its
 * candidates by key, then the limits decide whether they count, and the rest are matched and
 * transformed. Flags per right row record what was matched and what was already returned, so that
 * right-only rows can be added between the left rows or at the end. These flags are indexed by
 * position, so the right rows must keep their order once the constructor has sorted them.
 */
#include "tests/kit/joins.h"

#include <algorithm>

// Kinds that are not listed, the smart joins among them, count as lookup joins.
Family familyOf(VundActivityKind kind)
{
    switch (kind) {
    case VAKjoin:
    case VAKdenormalize:
    case VAKdenormalizegroup:
        return merge;
    case VAKselfjoin:
        return self;
    case VAKalljoin:
    case VAKalldenormalize:
    case VAKalldenormalizegroup:
        return all;
    case VAKkeyedjoin:
    case VAKkeyeddenormalize:
    case VAKkeyeddenormalizegroup:
        return keyed;
    default:
        return lookup;
    }
}

// Empty groups leave no trace, not even a separator, so callers may add groups that stay empty.
std::string textOf(const Groups &groups)
{
    std::string text;
    for (const Rows &group : groups) {
        if (group.empty())
            continue;
        text += text.empty() ? "" : " | ";
        for (size_t i = 0; i < group.size(); ++i)
            text += (i ? "; " : "") + std::to_string(group[i].id) + "," + std::to_string(group[i].trace);
    }
    return text;
}

// Rows with equal tens keep their order, which decides the order of matches: 25, 21, 13 becomes
// 13, 25, 21.
void sortByKey(Rows &rows)
{
    std::stable_sort(rows.begin(), rows.end(), [](Row a, Row b) { return keyOf(a.id) < keyOf(b.id); });
}

namespace {

class NestedLoop
{
public:
    NestedLoop(const JoinCase &join, const Groups &left, const Rows &rightRows)
        : join(join), family(familyOf(join.kind)), right(rightRows), left(left)
    {
        isSorted = family == merge || family == self;
        if (family != all)
            sortByKey(right);
        matched.resize(right.size());
        gone.resize(right.size());
    }
    std::string run()
    {
        // Merging ignores the groups of the left side. Its rows have to ascend by key, because
        // rightOnly takes a key that was passed as finished.
        if (isSorted) {
            Rows rows;
            for (const Rows &group : left)
                rows.insert(rows.end(), group.begin(), group.end());
            sortByKey(rows);
            left = {rows};
        }
        // Such a join fails even if no left row has the key: with a limit of 2, the right rows 31,
        // 32 and 35 are enough.
        if (join.flags & JFrightouter && !has(JFslidingmatch) && fails())
            for (Row row : right)
                if (join.limit && sameKey(row).size() > join.limit)
                    return "ERROR 1408";
        for (const Rows &group : left) {
            out.emplace_back();
            for (Row row : group) {
                if (isSorted)
                    rightOnly(&row);
                if (!joinLeft(row))
                    return "ERROR 1408";
            }
        }
        // Right-only rows of unsorted joins get a group of their own, which the next step may
        // merge with the others.
        if (!isSorted)
            out.emplace_back();
        rightOnly(nullptr);
        if (has(JFsmart) || left.size() < 2) {
            Rows flat;
            for (const Rows &group : out)
                flat.insert(flat.end(), group.begin(), group.end());
            out = {flat};
        }
        return textOf(out);
    }

private:
    bool has(unsigned flag) const { return join.flags & flag; }
    bool fails() const { return !has(JFonfail) && !has(JFmatchAbortLimitSkips); }
    bool isKind(std::initializer_list<VundActivityKind> kinds) const
    {
        return std::find(kinds.begin(), kinds.end(), join.kind) != kinds.end();
    }
    bool isDenormalize() const
    {
        return isKind(
            {VAKdenormalize, VAKalldenormalize, VAKlookupdenormalize, VAKsmartdenormalize, VAKkeyeddenormalize});
    }
    bool isGroup() const
    {
        return isKind({VAKdenormalizegroup, VAKalldenormalizegroup, VAKlookupdenormalizegroup, VAKsmartdenormalizegroup,
                       VAKkeyeddenormalizegroup});
    }
    std::vector<size_t> sameKey(Row row) const
    {
        const int reach = has(JFslidingmatch) ? 1 : 0;
        std::vector<size_t> found;
        for (size_t i = 0; i < right.size(); ++i)
            if (family == all || std::abs(int(keyOf(right[i].id)) - int(keyOf(row.id))) <= reach)
                found.push_back(i);
        return found;
    }

    bool joinLeft(Row row)
    {
        std::vector<size_t> candidates = sameKey(row);
        const bool many = family != lookup || has(JFmanylookup);
        // Only the first row of a key is in the table then, so if it does not match, a later one
        // is not tried.
        if (family == lookup && !has(JFmanylookup | JFmatchrequired | JFtransformMaySkip) && candidates.size() > 1)
            candidates.resize(1);
        const size_t atmost = join.atmost ? join.atmost : SIZE_MAX, limit = join.limit ? join.limit : SIZE_MAX;
        if (has(JFlimitedprefixjoin) && candidates.size() > atmost) {
            // Narrows the key from tens to fives: for the left row 32, the right rows 31 and 34
            // stay and 37 goes.
            std::erase_if(candidates, [&](size_t i) { return right[i].id / 5 != row.id / 5; });
            if (candidates.size() > atmost)
                candidates.clear();
        }
        // With limit 5 and atmost 3, six candidates are dropped by atmost below and cause no
        // error, unless the prefix was limited. An index join with atmost ignores the limit
        // altogether.
        const bool isLimited = family == keyed ? !join.atmost : limit <= atmost || has(JFlimitedprefixjoin);
        if (isLimited && candidates.size() > limit) {
            // Marks even rows that isMatch would refuse, so that they do not come back as
            // right-only rows.
            for (size_t i : candidates)
                matched[i] = true;
            if (has(JFonfail) && !has(JFmatchAbortLimitSkips))
                emit(joined(row, missingRight, 0, 7));
            return !fails();
        }
        if (candidates.size() > atmost)
            candidates.clear();

        unsigned keep = !many ? 1 : join.keep ? join.keep : UINT32_MAX;
        unsigned counter = 0;
        bool any = false, changed = false;
        // Denormalizing feeds each result into the next call: left 31 with right 32 and 35 gives
        // the trace 3213, then 32133523.
        Row result = row;
        const bool isCopied = has(JFtransformmatchesleft) && !isDenormalize() && (!isGroup() || family == keyed);
        for (size_t i : candidates) {
            if (!keep)
                break;
            if (!isMatch(row, right[i]))
                continue;
            any = matched[i] = true;
            if (has(JFexclude))
                continue;
            // Counted before the skip, so a skipped row leaves a gap in the counters.
            ++counter;
            if (isGroup()) {
                result = isCopied ? row : joined(result, right[i], 0, 3);
            } else if (join.isSkipped(right[i]) && !isCopied) {
                // In a denormalizing lookup join a skipped row uses up one of the rows to keep,
                // elsewhere it does not.
                keep -= family == lookup && isDenormalize();
                continue;
            } else if (isDenormalize())
                result = joined(result, right[i], counter, 3);
            else
                emit(isCopied ? row : joined(row, right[i], counter, 3));
            changed = true;
            --keep;
        }
        if (changed && (isGroup() || isDenormalize()))
            emit(result);
        // Depends on matches, not on output: a left row whose matches were all skipped does not
        // return as an outer row.
        if (!any && has(JFleftouter))
            emit(isDenormalize() || isCopied ? row : joined(row, missingRight, 0, 1));
        return true;
    }
    /// Adds the right rows that no left row from `next` on can match.
    void rightOnly(const Row *next)
    {
        if (!has(JFrightouter))
            return;
        for (size_t i = 0; i < right.size();) {
            size_t end = i + 1;
            while (end < right.size() && (family == all || keyOf(right[end].id) == keyOf(right[i].id)))
                ++end;
            const unsigned reach = has(JFslidingmatch) ? 1 : 0;
            // With a sliding match, key 3 can still match a left row of key 4, so it waits until a
            // left key of 5 or the end.
            if (!gone[i] && (!next || keyOf(right[i].id) + reach < keyOf(next->id)))
                rightOnlyGroup(i, end, next);
            i = end;
        }
    }
    void rightOnlyGroup(size_t i, size_t end, const Row *next)
    {
        gone[i] = true;
        // Reached only if exceeding the limit is no error. Too large a group yields nothing while
        // left rows remain; at the end its first limit + 1 rows are still considered, for example
        // 3 of 5 with a limit of 2.
        if (join.limit && end - i > join.limit && !has(JFslidingmatch)) {
            if (next || family == self)
                return;
            end = i + join.limit + 1;
        }
        Row result = missingLeft;
        unsigned counter = 0;
        for (; i < end; ++i) {
            if (matched[i])
                continue;
            ++counter;
            if (isGroup() || isDenormalize())
                result = joined(result, right[i], isGroup() ? 0 : counter, 2);
            else
                emit(has(JFtransformmatchesleft) ? missingLeft : joined(missingLeft, right[i], 0, 2));
        }
        // One row stands for all unmatched rows of the key, or of the whole right side in an all
        // join.
        if (counter && (isGroup() || isDenormalize()))
            emit(result);
    }
    void emit(Row row) { out.back().push_back(row); }

    const JoinCase join;
    const Family family;
    Rows right;
    Groups left;
    bool isSorted;
    std::vector<bool> matched, gone;
    Groups out;
};

} // namespace

std::string joinNested(const JoinCase &join, const Groups &left, const Rows &right)
{
    return NestedLoop(join, left, right).run();
}
