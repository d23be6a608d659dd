/*
 * Fetches rows from the helper and counts them for the statistics. One activity asks the helper
 * for each row and adds a link to it; the other asks only once, at the start, for a stream, and
 * then reads from that stream until it is stopped.
 */
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/pieces.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/result.h"
#include "platform/runtime/kinds.h"

// Return rows that the query's own code makes, one by one or as a stream.

namespace {

class CQuirnServerLinkedRawIteratorActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        const byte *row = helper.next();
        if (row) {
            // The reader gets a link of its own and can release the row without taking away the
            // helper's. Null, the end of the rows, is neither linked nor counted.
            quirnmem::linkRow(row);
            ++processed;
        }
        return row;
    }

private:
    IHVundLinkedRawIteratorArg &helper = helperOf<IHVundLinkedRawIteratorArg>();
};

class CQuirnServerStreamedIteratorActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        REQUIRE_AS(rows, "rows != NULL");
        return counted(rows->nextRow());
    }
    void stop() override
    {
        // Moving the stream out first leaves `rows` empty, so a second stop does not stop the
        // stream again, and a stop without a stream does no harm.
        if (Owned<IRowStream> ending = std::move(rows))
            ending->stop();
        CQuirnServerActivity::stop();
    }

protected:
    void begin() override { rows.take(helper.createRows()); }

private:
    IHVundStreamedIteratorArg &helper = helperOf<IHVundStreamedIteratorArg>();
    Owned<IRowStream> rows; // exists from start to stop
};

} // namespace

ServerActivityCreator *const createQuirnServerLinkedRawIteratorActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerLinkedRawIteratorActivity, SourceFactory<>>>;
ServerActivityCreator *const createQuirnServerStreamedIteratorActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerStreamedIteratorActivity>>;
