#pragma once

// Sends events to the workunits that wait for them. The cluster store has one element for each of these workunits.
// Without "@queue", the name of the cluster is also the name of its queue:
//
//   <Wait wuid="..." cluster="..." queue="..." priority="0">
//    <Item event="name" eventText="pattern"/>          what it waits for; without a pattern, any text
//    <Event name="name">the text as it was pushed</Event>   what has come, the oldest first; the workunit removes it
//   </Wait>

#include "platform/core/refcount.h"

class IEventPusher : public IInterface
{
public:
    /// Sends the event to all workunits that wait for an event of this name with such a text. Case is ignored in the
    /// name. With a target, only workunits of this cluster get it. A suspended workunit is put back into its queue.
    /// Returns the number of workunits that got the event, or 0 if there is no cluster store.
    virtual unsigned push(const char *name, const char *text, const char *target) = 0;
};
[[nodiscard]] IEventPusher *getScheduleEventPusher(); // a new reference
