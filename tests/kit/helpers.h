#pragma once

#include "platform/runtime/helperbase.h"

/// A HelperFactory for a class that a test defines.
template <class Helper> IHVundArg *make() { return new Helper; }
