#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/groups.h"
#include "kzn/kznserver/pieces.h"
#include "platform/runtime/activities/project.h"

// Transforms of a child dataset that the helper walks itself, one position after the other.

namespace {

/// Base of what they share: a row of each position that the helper does not drop.
template <class Helper> class ChildWalk : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

protected:
    bool needsAllocator() const override { return true; }
    /// From the helper's present position on. Null: the walk is over.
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

// ---- Of each input row -------------------------------------------------------------------------------------------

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
    void reset() override // not in stop, which may come while another thread reads
    {
        ChildWalk::reset();
        lastInput.clear();
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        ok = false;
        groups.start();
        ChildWalk::doStart(parentExtractSize, parentExtract, paused);
    }

private:
    KeptGroups groups;
    quirnmem::OwnedRow lastInput; // whose children the helper walks
};

// ---- Of the parent row -------------------------------------------------------------------------------------------

/// Without input.
template <class Helper> class ChildSource : public ChildWalk<Helper>
{
public:
    using ChildWalk<Helper>::ChildWalk;

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        eof = false;
        first = true;
        ChildWalk<Helper>::doStart(parentExtractSize, parentExtract, paused);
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
    bool first = true; // the walk has not begun
};

class CQuirnServerChildNormalizeActivity : public ChildSource<IHVundChildNormalizeArg>
{
public:
    using ChildSource::ChildSource;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        const void *row = nextOfWalk([] {});
        processed += row != nullptr;
        return row;
    }
};

/// Counts every position, also those that give no row.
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

IQuirnServerActivityFactory *createQuirnServerNewChildThroughNormalizeActivityFactory(const ActivityNode &node)
{
    return new SimpleServerFactory<CQuirnServerChildThroughNormalizeActivity>(node);
}

IQuirnServerActivityFactory *createQuirnServerNewChildNormalizeActivityFactory(const ActivityNode &node)
{
    return new SimpleServerFactory<CQuirnServerChildNormalizeActivity, SourceFactory<>>(node);
}

IQuirnServerActivityFactory *createQuirnServerChildIteratorActivityFactory(const ActivityNode &node)
{
    return new SimpleServerFactory<CQuirnServerChildIteratorActivity, SourceFactory<>>(node);
}
