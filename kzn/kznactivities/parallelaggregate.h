#pragma once

#include "kzn/kznactivities/diskactivity.h"
#include "platform/threads/parallel.h"

/// Base of aggregates over a file that several threads read, each thread its own share of the rows. The activity that
/// serves the packet reads the first share, and has other activities of the same kind for the rest, because a helper
/// can only serve one thread. When all of them are done, it merges the results.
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
            // Files that only the request knows are usually small.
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

    /// Calls `aggregate` of all activities in parallel. If one fails, the others are ended without an abort, so that
    /// the server gets only the failure itself.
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
