/*
 * Joins a streamed left input with a right input that is held in memory as a whole. The right rows
 * are read once in a run, when the first left row arrives or, for a right outer join, when the
 * left input turns out to be empty. For each left row, nextRow scans them from the start and
 * returns one result per call. Once the left input has ended, it hands out what the right side
 * still owes. The flags and the row formats are set up at the start, before the first row is asked
 * for.
 */
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/joins.h"
#include "kzn/kznserver/groups.h"

// JOIN ... ALL and its DENORMALIZE forms: every left row is tested against every right row. The left rows keep their
// order and groups. Right rows without a match follow as the last group.

namespace {

class CQuirnServerAllJoinActivity : public JoinActivity<JoinInputs, IHVundAllJoinArg>
{
public:
    using JoinActivity::JoinActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        // A null from nextOfLeft is not passed on. It only sends the loop round again, which goes
        // on with the next left row once left is empty.
        for (;;) {
            const void *row = nullptr;
            if (left) {
                row = nextOfLeft(right);
            } else {
                startLeft(leftRows.next(*inputStream).detach());
                // No left row means the end of a group or of the whole input, and hasEnded tells
                // which. At the end of a group the consumer gets null, and its next call goes on
                // with the next group. After the end of the input, each further call comes through
                // here again, so hasEnded must stay true while the right-only rows are handed out
                // one by one.
                if (!left)
                    return leftRows.hasEnded() ? nextRightOnly() : nullptr;
                loadRight();
                right.startScan(right.length());
            }
            if (row) {
                // Done only when a row is really returned. A group whose left rows yield nothing
                // never gets here.
                if (leftIsGrouped)
                    leftRows.keep();
                return returned(row);
            }
        }
    }
    void reset() override
    {
        JoinActivity::reset();
        forgetRight();
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        leftRows.start();
        // Done here as well as in reset, so that a run never begins with the right rows of an
        // earlier one.
        forgetRight();
        JoinActivity::doStart(parentExtractSize, parentExtract, paused);
        readFlags();
        startJoin(input->queryOutputMeta(), input1->queryOutputMeta());
        leftIsGrouped = input->queryOutputMeta()->isGrouped();
    }

private:
    void forgetRight()
    {
        // The rows and the flag must change together. With the flag left set, the next run would
        // join against nothing; with the rows left in place, it would append them a second time.
        right.clear();
        isLoaded = false;
    }
    void loadRight()
    {
        // The flag is needed because the number of rows cannot tell: an empty right input has also
        // been loaded, and must not be read again for each left row. Groups of the right input are
        // ignored.
        if (!std::exchange(isLoaded, true))
            readDegrouped(
                *inputStream1, [this](const void *row) { right.append(row); }, [](RowBatch &) {});
    }
    const void *nextRightOnly()
    {
        // An inner or left outer join with an empty left input leaves here without having read the
        // right input at all.
        if (!rightOuterJoin)
            return nullptr;
        // Does nothing if there was a left row. Without one, the right input has not been read
        // yet, and all its rows lack a match.
        loadRight();
        // The loop ends only when right is empty, so it relies on rightOnly to remove the rows it
        // has dealt with. With 5 rows left, the plain form offers it 1 row at a time, while the
        // other forms offer all 5 at once. A null result just moves on to what remains.
        while (right.length())
            if (const void *row = rightOnly(right, form == JoinForm::rows ? 1 : right.length()))
                return returned(row);
        return nullptr;
    }

    KeptGroups leftRows;
    RightRows right;
    bool isLoaded = false;
    bool leftIsGrouped = false;
};

class CQuirnServerAllJoinActivityFactory : public CQuirnServerJoinActivityFactory
{
public:
    explicit CQuirnServerAllJoinActivityFactory(const ActivityNode &node) : CQuirnServerJoinActivityFactory(node)
    {
        // Checked once for the factory instead of in each run. The loop in nextRow has no branch
        // for these flags.
        refuseFlags(JFfirst | JFfirstleft | JFfirstright, "Invalid flags for join all activity");
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new CQuirnServerAllJoinActivity(ctx, this, probeManager);
    }
};

} // namespace

ServerActivityCreator *const createQuirnServerAllJoinActivityFactory =
    createFactory<CQuirnServerAllJoinActivityFactory>;
