#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/multiinput.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/relational.h"

// COMBINE, COMBINE GROUP and REGROUP: read several inputs in step, group by group.

namespace {

/// Decides whether a null of the inputs ends a group of the output: only if rows were returned since the last end.
class ReturnedGroups
{
public:
    void start() { anyThisGroup = false; }
    void noteRow() { anyThisGroup = true; }
    bool endsGroup() { return std::exchange(anyThisGroup, false); }

private:
    bool anyThisGroup = false;
};

/// Makes each row of the output from rows of all inputs.
template <class Base> class CombiningActivity : public Base
{
public:
    using Base::Base;

protected:
    bool needsAllocator() const override { return true; }
    void begin() override { groups.start(); }
    /// Returns null if the helper makes no row from these.
    template <class Helper, class... Args> const void *makeRow(Helper &helper, Args... args)
    {
        RtlDynamicRowBuilder builder(this->rowAllocator.get());
        const size32_t size = this->wrapped([&] { return helper.transform(builder, args...); });
        if (!size)
            return nullptr;
        groups.noteRow();
        ++this->processed;
        return builder.finish(size);
    }

    ReturnedGroups groups;
};

// ---- Row by row --------------------------------------------------------------------------------------------------

/// Makes one row of the output from one row of each input.
class CQuirnServerCombineActivity : public CombiningActivity<CQuirnServerMultiInputActivity>
{
public:
    using CombiningActivity::CombiningActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        for (;;) {
            quirnmem::RowArray group;
            readRows(group);
            if (!group.length()) {
                if (groups.endsGroup())
                    return nullptr;
                readRows(group);
                if (!group.length())
                    return nullptr;
            }
            if (group.length() != numInputs())
                throwErrorf(errorMismatchedGroups, "Mismatched group input for Combine Activity(%u)", activityId);
            if (const void *row = makeRow(helper, numInputs(), group.begin()))
                return row;
        }
    }

private:
    void readRows(quirnmem::RowArray &group)
    {
        for (const Input &each : inputs)
            if (const void *row = each.stream->nextRow())
                group.append(row);
    }

    IHVundCombineArg &helper = helperOf<IHVundCombineArg>();
};

// ---- A row and a group -------------------------------------------------------------------------------------------

/// Makes one row of the output from one row of the left input and one group of the right input.
class CQuirnServerCombineGroupActivity : public CombiningActivity<CQuirnServerTwoInputActivity>
{
public:
    using CombiningActivity::CombiningActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        for (;;) {
            quirnmem::OwnedRow left(inputStream->nextRow());
            if (!left) {
                if (groups.endsGroup())
                    return nullptr;
                left.take(inputStream->nextRow());
                if (!left) {
                    checkRightHasEnded();
                    return nullptr;
                }
            }
            quirnmem::RowArray group;
            while (const void *row = inputStream1->nextRow())
                group.append(row);
            if (!group.length())
                throwErrorf(errorMissingGroup, "Missing RIGHT group for Combine Group (%u)", activityId);
            if (const void *row = makeRow(helper, left.get(), unsigned(group.length()), group.begin()))
                return row;
        }
    }

private:
    void checkRightHasEnded()
    {
        if (quirnmem::OwnedRow(inputStream1->nextRow()))
            throwErrorf(errorMissingGroup, "Missing LEFT record for Combine Group (%u)", activityId);
    }

    IHVundCombineGroupArg &helper = helperOf<IHVundCombineGroupArg>();
};

// ---- Group by group ----------------------------------------------------------------------------------------------

/// Returns the first groups of all inputs as one group, then the second groups, and so on.
class CQuirnServerRegroupActivity : public CQuirnServerMultiInputActivity
{
public:
    using CQuirnServerMultiInputActivity::CQuirnServerMultiInputActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (eof)
            return nullptr;
        const unsigned before = streamIndex;
        for (; streamIndex < numInputs(); ++streamIndex) {
            quirnmem::OwnedRow row(inputs[streamIndex].stream->nextRow());
            if (!row)
                continue;
            if (streamIndex > before + 1)
                throwMismatch();
            groups.noteRow();
            ++processed;
            return row.detach();
        }
        if (before != 0 && before + 1 != numInputs())
            throwMismatch();
        streamIndex = 0;
        eof = !groups.endsGroup();
        return nullptr;
    }

protected:
    void begin() override
    {
        groups.start();
        streamIndex = 0;
        eof = false;
    }

private:
    [[noreturn]] void throwMismatch() const
    {
        throwErrorf(errorMismatchedGroups, "Mismatched groups supplied to Regroup (%u)", activityId);
    }

    ReturnedGroups groups;
    unsigned streamIndex = 0; // the input that is being read
    bool eof = false;
};

// ---- Factories ---------------------------------------------------------------------------------------------------

class CQuirnServerCombineGroupActivityFactory : public SimpleServerFactory<CQuirnServerCombineGroupActivity>
{
public:
    explicit CQuirnServerCombineGroupActivityFactory(const ActivityNode &node) : SimpleServerFactory(node)
    {
        mostInputs = 2;
    }
};

} // namespace

ServerActivityCreator *const createQuirnServerCombineActivityFactory =
    createFactory<SimpleMultiInputFactory<CQuirnServerCombineActivity>>;
ServerActivityCreator *const createQuirnServerCombineGroupActivityFactory =
    createFactory<CQuirnServerCombineGroupActivityFactory>;
ServerActivityCreator *const createQuirnServerRegroupActivityFactory =
    createFactory<SimpleMultiInputFactory<CQuirnServerRegroupActivity>>;
