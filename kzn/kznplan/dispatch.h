#pragma once

#include "platform/runtime/kinds.h"

// Finds the function that makes the factory for an activity. The lists in kznserver/activities.h and
// kznactivities/activities.h name these functions. To add an activity, write its file and add a line there.

class IAgentActivityFactory;
class IQuirnServerActivityFactory;
struct ActivityNode;

using ServerActivityCreator = IQuirnServerActivityFactory *(const ActivityNode &node); // new reference
using AgentActivityCreator = IAgentActivityFactory *(const ActivityNode &node);

/// Never returns null: throws 1413 or 1417 for kinds that the server does not run.
ServerActivityCreator *findServerActivity(VundActivityKind kind);
/// Returns null for kinds that do not run on agents.
AgentActivityCreator *findAgentActivity(VundActivityKind kind);
