#pragma once

#include "platform/runtime/kinds.h"

// Which function makes the factory for an activity: the lists in kznserver/activities.h and kznactivities/activities.h
// say it. To add an activity, write its file and its line there.

class IAgentActivityFactory;
class IQuirnServerActivityFactory;
struct ActivityNode;

using ServerActivityCreator = IQuirnServerActivityFactory *(const ActivityNode &node); // new reference
using AgentActivityCreator = IAgentActivityFactory *(const ActivityNode &node);

/// Never null: 1413 or 1417 for kinds that the server does not run.
ServerActivityCreator *findServerActivity(VundActivityKind kind);
/// Null for kinds that agents have no part in.
AgentActivityCreator *findAgentActivity(VundActivityKind kind);
