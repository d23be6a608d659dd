/*
 * Matches sorted right rows to left rows under a limit, and lets two readers share one stream. The
 * matcher only moves forward: it keeps the right rows of one key and one row read ahead. The
 * shared stream numbers its entries and drops those that both readers have passed.
 */
#include "platform/streams/limitedjoin.h"
#include "platform/core/runscope.h"
#include "platform/rowmem/rowmem.h"

#include <algorithm>

using quirnmem::OwnedRow;

namespace {

class LimitedCompare : public CInterfaceOf<IRHLimitedCompareHelper>
{
public:
    void init(unsigned newAtmost, IRowStream *newRight, ICompare *newLeftRight, ICompare *newPrefix) override
    {
        atmost = newAtmost;
        right.set(newRight);
        leftRight = newLeftRight;
        prefix = newPrefix;
        group.clear();
        next.clear();
        ended = false;
    }

    void readCandidates(quirnmem::RowArray &out, const void *left) override
    {
        if (!group.length() || leftRight->docompare(left, group.item(0)) != 0)
            readGroup(left);
        auto isCandidate = [&](const void *row) {
            checkStep();
            return group.length() <= atmost || prefix->docompare(left, row) == 0;
        };
        // With a limit of 2 and 5 rows in the group, only rows with an equal prefix count: 2 are
        // appended, 3 are too many. Counting first keeps `out` untouched then.
        if (group.length() > atmost && size_t(std::count_if(group.begin(), group.end(), isCandidate)) > atmost)
            return;
        for (const void *row : group) {
            if (!isCandidate(row))
                continue;
            quirnmem::linkRow(row);
            out.append(row);
        }
    }

private:
    void readGroup(const void *left)
    {
        group.clear();
        for (; peek(); next.clear()) {
            int order = leftRight->docompare(left, next.get());
            // This right row has a later key, so it stays in `next` for later left rows.
            if (order < 0)
                break;
            if (order == 0)
                group.append(next.detach());
        }
    }
    const void *peek()
    {
        if (!next && !ended) {
            next.take(right->nextRow());
            if (!next)
                next.take(right->nextRow());
            ended = !next;
        }
        return next.get();
    }

    unsigned atmost = 0;
    Linked<IRowStream> right;
    ICompare *leftRight = nullptr, *prefix = nullptr;
    quirnmem::RowArray group; // right rows of the current key
    OwnedRow next;
    bool ended = false;
};

} // namespace

IRHLimitedCompareHelper *createRHLimitedCompareHelper() { return new LimitedCompare; }

void CRHDualCache::init(IRowStream *grouped)
{
    input.set(grouped);
    entries.clear();
    first = out1.position = out2.position = 0;
}

const void *CRHDualCache::read(uint64_t &position)
{
    if (position == Out::stopped)
        return nullptr;
    // This reader is the one ahead, so the entry has to come from the input.
    if (position == first + entries.size())
        entries.emplace_back(input->nextRow());
    const void *row = entries[position - first].getLink();
    ++position;
    dropRead();
    return row;
}

void CRHDualCache::dropRead()
{
    uint64_t needed = std::min(out1.position, out2.position);
    // With readers at 5 and 3, entries 3 and 4 stay. A stopped reader has the highest position and
    // holds nothing back. If both stopped, running out of entries ends the loop.
    for (; first < needed && !entries.empty(); ++first)
        entries.pop_front();
}
