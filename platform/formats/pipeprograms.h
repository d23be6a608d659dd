#pragma once
#include "platform/core/text.h"

/// Appends the programs that queries may start as pipes, which are in "@allowedPipePrograms" of the component's
/// configuration. If this is not set, no program may run.
StringBuffer &getAllowedPipePrograms(StringBuffer &out);
