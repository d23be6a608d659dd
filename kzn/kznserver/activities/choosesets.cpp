#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/groups.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/activities/project.h"

// CHOOSESETS: the helper puts each row into one of several sets, or into none. A fixed number of rows is returned for
// each set.

namespace {

// ---- The first rows ----------------------------------------------------------------------------------------------

/// Returns the first rows of each set. The helper counts them, and reports when all sets are full.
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
            unsigned action = wrapped([&] { return helper.getRowAction(row.get()); });
            done = action == keepAndEnd;
            if (done || action == keep)
                return row.detach();
        }
        return nullptr;
    }

protected:
    void begin() override
    {
        done = false;
        setCounts.assign(helper.getNumSets(), 0);
        helper.takeCounts(setCounts.data());
    }

private:
    IHVundChooseSetsArg &helper = helperOf<IHVundChooseSetsArg>();
    std::vector<unsigned> setCounts; // the helper counts the rows of each set here
    bool done = false;
};

// ---- Selections that need the size of each set -------------------------------------------------------------------

/// Base of the two activities that need to know the size of each set before they return a row.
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
        int64_t limit; // number of rows that are wanted from each group
        int64_t count; // number of rows in this group
        int64_t state; // used by the selection
    };
    virtual void calculateSelection(Set &set) = 0; // called after the group was counted
    virtual bool includeRow(Set &set) = 0;         // decides on the next row of the set

    void begin() override
    {
        done = anyThisGroup = false;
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
        done = !inputStream->nextGroup(gathered);
        for (const void *row : gathered)
            if (Set *set = setOf(row))
                ++set->count;
        for (Set &set : sets)
            calculateSelection(set);
    }
    Set *setOf(const void *row) // null if the row is in no set
    {
        unsigned category = wrapped([&] { return helper.getCategory(row); });
        REQUIRE_AS(category <= sets.size(), "category <= numSets");
        return category ? &sets[category - 1] : nullptr;
    }

    IHVundChooseSetsExArg &helper = helperOf<IHVundChooseSetsExArg>();
    std::vector<Set> sets;
    // Rows of the group that are still to be looked at.
    quirnmem::RowArray gathered{&ctx->queryRowManager(), activityId};
    bool anyThisGroup = false; // rows of this group were returned
    bool done = false;
};

/// Returns the last rows of each set.
class CQuirnServerChooseSetsLastActivity : public CQuirnServerChooseSetsExActivity
{
public:
    using CQuirnServerChooseSetsExActivity::CQuirnServerChooseSetsExActivity;

protected:
    // The state is the number of rows that are still to be skipped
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

/// Returns rows that are evenly spread over each set.
class CQuirnServerChooseSetsEnthActivity : public CQuirnServerChooseSetsExActivity
{
public:
    using CQuirnServerChooseSetsExActivity::CQuirnServerChooseSetsExActivity;

protected:
    // The state grows by the limit for each row, and shrinks by the count for each row that is returned.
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

ServerActivityCreator *const createQuirnServerChooseSetsActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerChooseSetsActivity>>;
ServerActivityCreator *const createQuirnServerChooseSetsLastActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerChooseSetsLastActivity>>;
ServerActivityCreator *const createQuirnServerChooseSetsEnthActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerChooseSetsEnthActivity>>;
