#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/groups.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/project.h"

#include <numeric>

// SAMPLE and ENTH: return a part of the rows, evenly spread.

namespace {

/// Returns one of every N rows in each group.
class CQuirnServerSampleActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        while (quirnmem::OwnedRow row = groups.next(*inputStream, [this] { numToSkip = skippedFirst; })) {
            if (numToSkip) {
                --numToSkip;
                continue;
            }
            numToSkip = numSamples - 1;
            groups.keep();
            ++processed;
            return row.detach();
        }
        return nullptr;
    }

protected:
    void begin() override
    {
        groups.start();
        numSamples = helper.getProportion();
        unsigned whichSample = helper.getSampleNumber();
        numToSkip = skippedFirst = whichSample ? whichSample - 1 : 0;
    }

private:
    IHVundSampleArg &helper = helperOf<IHVundSampleArg>();
    unsigned numSamples = 1;   // N
    unsigned skippedFirst = 0; // number of rows to skip at the start of each group
    unsigned numToSkip = 0;
    KeptGroups groups;
};

/// Returns a fraction of all rows, and ignores groups.
class CQuirnServerEnthActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        while (!eof) {
            quirnmem::OwnedRow row(inputStream->nextRow());
            if (!row)
                row.take(inputStream->nextRow());
            if (!row) {
                eof = true;
                break;
            }
            counter += numerator;
            if (counter >= denominator) {
                counter -= denominator;
                return row.detach();
            }
        }
        return nullptr;
    }

protected:
    void begin() override
    {
        eof = false;
        numerator = helper.getNumerator();
        denominator = std::max<uint64_t>(helper.getDenominator(), 1);
        // Each sample begins one step of the fraction after the one before it.
        unsigned steps = helper.getSampleNumber() - 1;
        counter = std::gcd(numerator, denominator) * steps % denominator;
    }

private:
    IHVundEnthArg &helper = helperOf<IHVundEnthArg>();
    uint64_t numerator = 0;
    uint64_t denominator = 1;
    uint64_t counter = 0; // sum of the numerators since the last row that was returned
    bool eof = false;
};

} // namespace

ServerActivityCreator *const createQuirnServerSampleActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerSampleActivity>>;
ServerActivityCreator *const createQuirnServerEnthActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerEnthActivity>>;
