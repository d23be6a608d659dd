#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/groups.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/activities/project.h"

// CHOOSESETS: the helper puts each row into one of several sets, or into none; each set gives so many rows.

namespace {

// ---- The first rows ----------------------------------------------------------------------------------------------

/// The helper counts, and says when every set is full.
class CQuirnServerChooseSetsActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        constexpr unsigned keep = 1, keepAndEnd = 2;
        while (!done) {
            quirnmem::OwnedRow row(nextUngrouped(*inputStream));
            if (!row) {
                done = true;
                break;
            }
            ++processed;
            unsigned action = helper.getRowAction(row.get());
            done = action == keepAndEnd;
            if (done || action == keep)
                return row.detach();
        }
        return nullptr;
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        done = false;
        CQuirnServerActivity::doStart(parentExtractSize, parentExtract, paused);
        setCounts.assign(helper.getNumSets(), 0);
        helper.takeCounts(setCounts.data());
    }

private:
    IHVundChooseSetsArg &helper = kindHelper<IHVundChooseSetsArg>();
    std::vector<unsigned> setCounts; // the helper counts in it
    bool done = false;
};

// ---- After all rows of a group were counted ----------------------------------------------------------------------

/// Base of the two that need the size of each set first.
class CQuirnServerChooseSetsExActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        while (!done) {
            while (gathered.length()) {
                quirnmem::OwnedRow row(gathered.takeFirst());
                Set *set = setOf(row.get());
                if (set && includeRow(*set)) {
                    anyThisGroup = true;
                    ++processed;
                    return row.detach();
                }
                checkStep();
            }
            if (std::exchange(anyThisGroup, false))
                return nullptr;
            gatherGroup();
            done = !gathered.length();
        }
        return nullptr;
    }
    void reset() override
    {
        CQuirnServerActivity::reset();
        gathered.clear();
    }

protected:
    struct Set
    {
        int64_t limit; // rows of each group that are wanted
        int64_t count; // rows of this group
        int64_t state; // the selection's
    };
    virtual void calculateSelection(Set &set) = 0; // once the group is counted
    virtual bool includeRow(Set &set) = 0;         // the next row of the set

    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        done = anyThisGroup = false;
        CQuirnServerActivity::doStart(parentExtractSize, parentExtract, paused);
        std::vector<int64_t> limits(helper.getNumSets());
        helper.fillLimits(limits.data());
        sets.clear();
        for (int64_t limit : limits)
            sets.push_back({limit, 0, 0});
    }

private:
    void gatherGroup()
    {
        for (Set &set : sets)
            set.count = 0;
        gathered.clear();
        while (quirnmem::OwnedRow row{inputStream->nextRow()}) {
            if (Set *set = setOf(row.get()))
                ++set->count;
            gathered.append(row.get());
            (void)row.detach();
        }
        for (Set &set : sets)
            calculateSelection(set);
    }
    Set *setOf(const void *row) // null: in none
    {
        unsigned category = helper.getCategory(row);
        REQUIRE_AS(category <= sets.size(), "category <= numSets");
        return category ? &sets[category - 1] : nullptr;
    }

    IHVundChooseSetsExArg &helper = kindHelper<IHVundChooseSetsExArg>();
    std::vector<Set> sets;
    quirnmem::RowArray gathered{&ctx->queryRowManager(), activityId}; // what is left of the group
    bool anyThisGroup = false;                                        // rows of it were returned
    bool done = false;
};

/// The last rows of each set.
class CQuirnServerChooseSetsLastActivity : public CQuirnServerChooseSetsExActivity
{
public:
    using CQuirnServerChooseSetsExActivity::CQuirnServerChooseSetsExActivity;

protected:
    // The state: rows still to skip
    void calculateSelection(Set &set) override
    {
        set.state = set.limit > set.count ? 0 : set.count - std::max<int64_t>(set.limit, 0);
    }
    bool includeRow(Set &set) override
    {
        if (!set.state)
            return true;
        --set.state;
        return false;
    }
};

/// Rows evenly spread over each set.
class CQuirnServerChooseSetsEnthActivity : public CQuirnServerChooseSetsExActivity
{
public:
    using CQuirnServerChooseSetsExActivity::CQuirnServerChooseSetsExActivity;

protected:
    // The state grows by the limit with each row, and falls by the count with each one that is kept.
    void calculateSelection(Set &set) override { set.state = 0; }
    bool includeRow(Set &set) override
    {
        set.state += std::clamp<int64_t>(set.limit, 0, set.count);
        if (set.state < set.count)
            return false;
        set.state -= set.count;
        return true;
    }
};

} // namespace

IQuirnServerActivityFactory *createQuirnServerChooseSetsActivityFactory(const ActivityNode &node)
{
    return new SimpleServerFactory<CQuirnServerChooseSetsActivity>(node);
}

IQuirnServerActivityFactory *createQuirnServerChooseSetsLastActivityFactory(const ActivityNode &node)
{
    return new SimpleServerFactory<CQuirnServerChooseSetsLastActivity>(node);
}

IQuirnServerActivityFactory *createQuirnServerChooseSetsEnthActivityFactory(const ActivityNode &node)
{
    return new SimpleServerFactory<CQuirnServerChooseSetsEnthActivity>(node);
}
