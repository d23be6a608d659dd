#pragma once

#include "platform/threads/lock.h"

/// Lets the members of an array answer in the order of their requests, where their answers don't say which one they
/// belong to. They run side by side all the same. Members begin in order, so the first that has not ended never waits.
class MemberTurns
{
public:
    void waitFor(unsigned member)
    {
        LockScope block(lock);
        while (next != member)
            changed.wait(lock);
    }

    /// One member's run, however it ends. Null turns: no order.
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
