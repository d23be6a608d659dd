#pragma once

#include "platform/core/text.h"

/// Where the configuration says that the cluster store is, for messages.
StringBuffer &getStorePlace(StringBuffer &out);
