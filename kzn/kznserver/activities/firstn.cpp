#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/groups.h"
#include "kzn/kznserver/latestart.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/project.h"

// CHOOSEN: returns some rows from the start of the input, or of each group, after skipping others.

namespace {

class CQuirnServerFirstNActivity : public CQuirnServerLateStartActivity
{
public:
    using CQuirnServerLateStartActivity::CQuirnServerLateStartActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        passSkipped();
        while (!eof) {
            // Finding the next row may take long. So the input is not read any further if no more rows can be returned
            // and the input does nothing at its end.
            if (!grouped && doneThisGroup == last &&
                !hasAny(input->getSourceCharacteristics(), QuirnSourceCharacteristics::actsAtEnd)) {
                eof = true;
                break;
            }
            quirnmem::OwnedRow row(inputStream->nextRow());
            if (!row) {
                if (grouped && std::exchange(doneThisGroup, 0) > skip)
                    return nullptr;
                row.take(inputStream->nextRow());
                if (!row) {
                    eof = true;
                    break;
                }
            }
            ++doneThisGroup;
            if (doneThisGroup <= skip)
                continue;
            if (doneThisGroup <= last) {
                ++processed;
                return row.detach();
            }
            if (!grouped) {
                eof = true;
                break;
            }
            do
                row.take(inputStream->nextRow());
            while (row);
            doneThisGroup = 0;
            return nullptr;
        }
        return nullptr;
    }

protected:
    /// This does not read the ends, nor rows of groups: nextRow does.
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        if (grouped || eof || doneThisGroup == last)
            return CQuirnServerLateStartActivity::nextBatch(batch, wanted);
        ActivityTimer timer(activityStats, timeActivities);
        passSkipped();
        if (eof || doneThisGroup >= last)
            return batch.addEnd();
        RowDemand ofInput = wanted.ofInput(wanted.areKept);
        ofInput.most = unsigned(std::min<uint64_t>(ofInput.most, last - doneThisGroup));
        ofInput.expected = unsigned(std::min<uint64_t>(ofInput.expected, last - doneThisGroup));
        fillUngrouped(batch, *inputStream, ofInput);
        doneThisGroup += batch.countRows();
        processed += batch.countRows();
        eof = batch.hasEnd();
    }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        doneThisGroup = 0;
        CQuirnServerLateStartActivity::doStart(parentExtractSize, parentExtract, paused);
        grouped = meta.isGrouped();
        uint64_t limit = helper.getLimit();
        skip = helper.getSkip();
        lateStart(parentExtractSize, parentExtract, limit != 0);
        if (__builtin_add_overflow(skip, limit, &last))
            last = limit;
        if (limit)
            inputStream->limitRows(last);
    }

private:
    /// Skips the first rows of the whole input, unless this was done before.
    void passSkipped()
    {
        for (bool wasNull = false; doneThisGroup < skip && !grouped && !eof; wasNull = true) {
            const uint64_t passed = inputStream->skipRows(skip - doneThisGroup);
            eof = !passed && wasNull;
            doneThisGroup += passed;
        }
    }

    IHVundFirstNArg &helper = helperOf<IHVundFirstNArg>();
    bool grouped = false;
    uint64_t skip = 0;
    uint64_t last = 0;          // number of the last row to return; in each group, numbers begin at 1
    uint64_t doneThisGroup = 0; // number of rows read in this group
};

} // namespace

ServerActivityCreator *const createQuirnServerFirstNActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerFirstNActivity>>;
