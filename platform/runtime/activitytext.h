#pragma once

#include "platform/runtime/kinds.h"

/// "sort"; "none" for 0, "unknown" for a number that is no kind.
const char *getActivityText(VundActivityKind kind);
/// Without regard to case; VAKlast when unknown.
VundActivityKind findActivityKind(const char *text);
