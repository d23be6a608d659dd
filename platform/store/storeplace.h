#pragma once

#include "platform/core/text.h"

/// Where the configuration says that the cluster store is, for messages.
StringBuffer &getStorePlace(StringBuffer &out);
/// Whether a file on this machine lies in the folder that holds the embedded store, or in a data folder of the
/// configuration. A store that was copied with its folder names files elsewhere, which are not its own: they may be
/// read, but never removed or replaced. For a store in a database, all files are its own.
bool isInOwnFolder(const char *path);
/// Why the last try to connect has failed, such as a database that is read-only. Empty after one that did not.
StringBuffer &getStoreFailure(StringBuffer &out);
