#pragma once

#include "kzn/kznactivities/diskactivity.h"
#include "platform/threads/parallel.h"

/// An aggregate over a file that several threads read, each its own stripe of the rows. The activity that serves the
/// packet reads the first one, and has others like it for the rest. It brings the results together when all are done,
/// since a helper serves one thread.
template <class Activity> class ParallelDiskAggregate : public CQuirnDiskReadBaseActivity
{
public:
    using CQuirnDiskReadBaseActivity::CQuirnDiskReadBaseActivity;

    void abort() override
    {
        CQuirnDiskReadBaseActivity::abort();
        for (const Owned<Activity> &other : others)
            other->abort();
    }

    class Factory final : public CQuirnDiskBaseActivityFactory
    {
    public:
        using CQuirnDiskBaseActivityFactory::CQuirnDiskBaseActivityFactory;

        IQuirnAgentActivity *createActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet) const override
        {
            // Files that only the request knows are mostly small.
            const unsigned numParallel = queryDataFile() ? unsigned(parallelAggregate) : 1;
            auto create = [&](unsigned number, Order order) {
                return Owned<Activity>(
                    startActivity(new Activity(logctx, packet, *this, order, Stripe{number, numParallel})));
            };
            Owned<Activity> first = create(0, any);
            if (!first->reader->isKeyed())
                for (unsigned i = 1; i < numParallel; ++i)
                    first->others.push_back(create(i, asStored));
            return first.detach();
        }
    };

protected:
    bool needsRowAllocator() const override { return true; }

    /// Calls `aggregate` of all at the same time. A failure ends the others, quietly: the server is to hear of the
    /// failure itself, and never of an abort.
    void aggregateStripes()
    {
        const auto numStripes = unsigned(others.size() + 1);
        inParallel(numStripes, numStripes, [&](unsigned i) {
            try {
                (i ? *others[i - 1] : static_cast<Activity &>(*this)).aggregate();
            } catch (...) {
                endEarly();
                for (const Owned<Activity> &other : others)
                    other->endEarly();
                throw;
            }
        });
    }

    std::vector<Owned<Activity>> others;
};
