#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/pieces.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/relational.h"

// SORTED: passes on the rows of its input. It fails if a row should have come before the previous row of its group.

namespace {

class CQuirnServerSortedActivity : public SeeksThrough<>
{
public:
    using SeeksThrough::SeeksThrough;
    void reset() override
    {
        CQuirnServerActivity::reset();
        prev.clear();
        numRows = 0;
    }

protected:
    void begin() override { compare = helper.queryRowCompare(); }
    const void *pass(const void *taken, bool) override
    {
        quirnmem::OwnedRow row(taken);
        if (row) {
            if (prev && compare->docompare(prev.get(), row.get()) > 0)
                throwErrorf(errorNotSorted, "SORTED(%u) detected incorrectly sorted rows  (row %u,  %u))", activityId,
                            numRows, numRows + 1);
            ++numRows;
            ++processed;
        }
        prev.link(row.get());
        return row.detach();
    }

private:
    IHVundSortedArg &helper = helperOf<IHVundSortedArg>();
    const ICompare *compare = nullptr;
    quirnmem::OwnedRow prev; // the previous row of the group
    unsigned numRows = 0;    // number of rows in this run
};

} // namespace

ServerActivityCreator *const createQuirnServerSortedActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerSortedActivity>>;
