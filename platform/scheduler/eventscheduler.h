#pragma once

// Events for workunits that wait for them. The cluster store keeps one element for each such workunit, where without
// "@queue" the cluster's name is that of its queue:
//
//   <Wait wuid="..." cluster="..." queue="..." priority="0">
//    <Item event="name" eventText="pattern"/>          what it waits for; without a pattern any text will do
//    <Event name="name">the text as it was pushed</Event>   what came, oldest first, until the workunit takes it
//   </Wait>

#include "platform/core/refcount.h"

class IEventPusher : public IInterface
{
public:
    /// Hands the event to every workunit that waits for one of that name (in any case) with such a text; with a target
    /// only to those of that cluster. One that is suspended goes back to its queue. The number of workunits reached; 0
    /// without a cluster store.
    virtual unsigned push(const char *name, const char *text, const char *target) = 0;
};
[[nodiscard]] IEventPusher *getScheduleEventPusher(); // new reference
