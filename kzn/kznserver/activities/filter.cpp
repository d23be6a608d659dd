#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/groups.h"
#include "kzn/kznserver/latestart.h"
#include "kzn/kznserver/pieces.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/project.h"

// FILTER and FILTER GROUP: return the rows, or whole groups, that pass a test. Both can seek if their input can.

namespace {

template <class Helper> class FilterBase : public SeeksThrough<CQuirnServerLateStartActivity>
{
public:
    using SeeksThrough<CQuirnServerLateStartActivity>::SeeksThrough;

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        CQuirnServerLateStartActivity::doStart(parentExtractSize, parentExtract, paused);
        lateStart(parentExtractSize, parentExtract, helper.canMatchAny());
        IInputSteppingMeta *stepping = eof ? nullptr : input->querySteppingMeta();
        stepCompare = stepping ? stepping->queryRangeCompare() : nullptr;
    }

    Helper &helper = helperOf<Helper>();
    IRangeCompare *stepCompare = nullptr; // null if the input cannot be sought
};

// ---- Rows --------------------------------------------------------------------------------------------------------

class CQuirnServerFilterActivity : public FilterBase<IHVundFilterArg>
{
public:
    using FilterBase::FilterBase;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        return nextAccepted();
    }
    const void *nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                          const SmartStepExtra &stepExtra) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        while (!groups.hasEnded()) {
            quirnmem::OwnedRow row(inputStream->nextRowGE(seek, numFields, wasCompleteMatch, stepExtra));
            if (!row) {
                groups.start(false);
                break;
            }
            if (wasCompleteMatch && accepts(row.get()))
                return returned(row);
            if (wasCompleteMatch && !stepExtra.returnMismatches()) {
                row.clear();
                return nextAccepted();
            }
            // A rejected row is returned as a mismatch if it is beyond the position that was sought.
            if (!wasCompleteMatch || stepCompare->docompare(row.get(), seek, numFields) != 0) {
                wasCompleteMatch = false;
                groups.start();
                return row.detach();
            }
        }
        return nullptr;
    }
    void resetEOF() override
    {
        groups.start(!prefiltered);
        inputStream->resetEOF();
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        FilterBase::doStart(parentExtractSize, parentExtract, paused);
        groups.start(!prefiltered);
    }
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        groups.nextBatch(batch, batch, *inputStream, wanted.ofInput(wanted.areKept), [&] {
            batch.keepOnly([this](const void *row) { return accepts(row); });
            processed += batch.countRows();
        });
    }

private:
    bool accepts(const void *row)
    {
        return wrapped([&] { return helper.accepts(row); });
    }
    const void *nextAccepted()
    {
        while (quirnmem::OwnedRow row = groups.next(*inputStream))
            if (accepts(row.get()))
                return returned(row);
        return nullptr;
    }
    const void *returned(quirnmem::OwnedRow &row)
    {
        ++processed;
        groups.keep();
        return row.detach();
    }

    KeptGroups groups;
};

// ---- Groups ------------------------------------------------------------------------------------------------------

class CQuirnServerFilterGroupActivity : public FilterBase<IHVundFilterGroupArg>
{
public:
    using FilterBase::FilterBase;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        return nextAccepted();
    }
    const void *nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                          const SmartStepExtra &stepExtra) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (eof)
            return nullptr;
        while (gathered.length()) {
            quirnmem::OwnedRow row(gathered.takeFirst());
            if (stepCompare->docompare(row.get(), seek, numFields) >= 0) {
                ++processed;
                return row.detach();
            }
        }
        inGroup = gather(inputStream->nextRowGE(seek, numFields, wasCompleteMatch, stepExtra));
        return nextAccepted();
    }
    void resetEOF() override
    {
        eof = prefiltered;
        forgetGroup();
        inputStream->resetEOF();
    }
    void reset() override
    {
        forgetGroup();
        FilterBase::reset();
    }

private:
    const void *nextAccepted()
    {
        while (!inGroup) {
            if (eof)
                return nullptr;
            inGroup = gather(inputStream->nextRow());
        }
        if (!gathered.length()) {
            inGroup = false;
            return nullptr;
        }
        ++processed;
        return gathered.takeFirst();
    }
    /// Reads the group that begins with this row. Returns false if the helper rejects it. If there is no group, it also
    /// sets `eof`.
    bool gather(const void *takenFirst)
    {
        for (const void *row = takenFirst; row; row = inputStream->nextRow())
            gathered.append(row);
        if (!gathered.length()) {
            eof = true;
            return false;
        }
        if (wrapped([&] { return helper.accepts(unsigned(gathered.length()), gathered.begin()); }))
            return true;
        gathered.clear();
        return false;
    }
    void forgetGroup()
    {
        gathered.clear();
        inGroup = false;
    }

    quirnmem::RowArray gathered; // rows of the accepted group that are still to be returned
    bool inGroup = false;        // the end of this group is still to be returned
};

/// A filter does not need its input in a stable order.
class CQuirnServerFilterActivityFactory : public SimpleServerFactory<CQuirnServerFilterActivity>
{
public:
    explicit CQuirnServerFilterActivityFactory(const ActivityNode &node) : SimpleServerFactory(node)
    {
        optStableInput = false;
    }
};

} // namespace

ServerActivityCreator *const createQuirnServerFilterActivityFactory = createFactory<CQuirnServerFilterActivityFactory>;
ServerActivityCreator *const createQuirnServerFilterGroupActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerFilterGroupActivity>>;
