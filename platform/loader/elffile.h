#pragma once

#include "platform/core/text.h"

/// Looks at a shared object before it is opened as code: the system's loader maps a file that was cut short without a
/// word, and the process dies at its first use. False: damaged, and `reason` tells how. Throws when it cannot be read.
/// `stamp` is that of a query library (QUIRN_LIBRARY), else empty.
bool checkSharedObjectFile(const char *path, StringBuffer &reason, StringBuffer &stamp);
