#pragma once

#include "platform/threads/lock.h"

/// Makes the members of an array answer in the order of their requests, if their answers do not show to which request
/// they belong. The members still run in parallel. They begin in order, so the first that has not ended never waits.
class MemberTurns
{
public:
    void waitFor(unsigned member)
    {
        LockScope block(lock);
        while (next != member)
            changed.wait(lock);
    }

    /// One member's run, however it ends. If `turns` is null, there is no order.
    class Run
    {
    public:
        Run(MemberTurns *turns, unsigned member) : turns(turns), member(member) {}
        ~Run()
        {
            if (!turns)
                return;
            turns->waitFor(member);
            turns->endTurn();
        }

    private:
        MemberTurns *const turns; // borrowed
        const unsigned member;
    };

private:
    void endTurn()
    {
        LockScope block(lock);
        ++next;
        changed.notify_all();
    }

    Mutex lock;
    Condition changed;
    unsigned next GUARDED_BY(lock) = 0;
};
