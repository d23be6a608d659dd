#pragma once
#include "platform/core/text.h"

/// Appends the programs that queries may start as pipes: "@allowedPipePrograms" of the component's configuration.
/// Nothing configured means that no program may run.
StringBuffer &getAllowedPipePrograms(StringBuffer &out, bool fromConfiguration);
