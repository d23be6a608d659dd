#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/groups.h"
#include "kzn/kznserver/pieces.h"
#include "platform/runtime/activities/project.h"

// Transforms of a child dataset. The helper itself goes through its positions.

namespace {

/// Base of these activities. It returns a row for each position that the helper does not drop.
template <class Helper> class ChildWalk : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

protected:
    bool needsAllocator() const override { return true; }
    /// Returns the next row, beginning at the helper's current position, or null if there are no more positions.
    template <class Before> const void *nextKept(Before beforeTransform)
    {
        while (ok) {
            RtlDynamicRowBuilder builder(rowAllocator.get());
            beforeTransform();
            size32_t size = wrapped([&] {
                size32_t made = helper.transform(builder);
                if (!made)
                    ok = helper.next();
                return made;
            });
            if (size)
                return builder.finish(size);
            checkStep();
        }
        return nullptr;
    }

    Helper &helper = helperOf<Helper>();
    bool ok = false; // the helper is at a child
};

// ---- Children of each input row ----------------------------------------------------------------------------------

class CQuirnServerChildThroughNormalizeActivity : public ChildWalk<IHVundChildThroughNormalizeArg>
{
public:
    using ChildWalk::ChildWalk;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (ok)
            ok = helper.next();
        for (;;) {
            if (const void *row = nextKept([] {})) {
                groups.keep();
                ++processed;
                return row;
            }
            lastInput = groups.next(*inputStream);
            if (!lastInput)
                return nullptr;
            ok = helper.first(lastInput.get());
        }
    }
    void reset() override // not done in stop, which may be called while another thread reads
    {
        ChildWalk::reset();
        lastInput.clear();
    }

protected:
    void begin() override
    {
        ok = false;
        groups.start();
    }

private:
    KeptGroups groups;
    quirnmem::OwnedRow lastInput; // the row whose children the helper goes through
};

// ---- Children of the parent row ----------------------------------------------------------------------------------

/// Base of the activities without an input.
template <class Helper> class ChildSource : public ChildWalk<Helper>
{
public:
    using ChildWalk<Helper>::ChildWalk;

protected:
    void begin() override
    {
        eof = false;
        first = true;
    }
    template <class Before> const void *nextOfWalk(Before beforeTransform)
    {
        if (eof)
            return nullptr;
        this->ok = std::exchange(first, false) ? this->helper.first() : this->helper.next();
        const void *row = this->nextKept(beforeTransform);
        eof = !row;
        return row;
    }

private:
    bool eof = false;
    bool first = true; // helper.first was not called yet
};

class CQuirnServerChildNormalizeActivity : public ChildSource<IHVundChildNormalizeArg>
{
public:
    using ChildSource::ChildSource;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        return counted(nextOfWalk([] {}));
    }
};

/// Counts every position, including those that return no row.
class CQuirnServerChildIteratorActivity : public ChildSource<IHVundChildIteratorArg>
{
public:
    using ChildSource::ChildSource;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        return nextOfWalk([this] { ++processed; });
    }
};

} // namespace

ServerActivityCreator *const createQuirnServerNewChildThroughNormalizeActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerChildThroughNormalizeActivity>>;
ServerActivityCreator *const createQuirnServerNewChildNormalizeActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerChildNormalizeActivity, SourceFactory<>>>;
ServerActivityCreator *const createQuirnServerChildIteratorActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerChildIteratorActivity, SourceFactory<>>>;
