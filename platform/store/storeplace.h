#pragma once

#include "platform/core/text.h"

bool isStoreInDatabase(); ///< false: it is embedded
/// Appends where the cluster store is according to the configuration. This is for messages.
StringBuffer &getStorePlace(StringBuffer &out);
/// Returns true if a file on this machine is in a data folder of the configuration, or in the project's folder, which
/// has the embedded store. If a store was copied with its folder, it names files that belong to the original. They may
/// be read, but must not be removed or replaced. For a store in a database, this is true of all files.
bool isInOwnFolder(const char *path);
/// Appends why the last try to connect has failed, for example because the database is read-only. Appends nothing if it
/// did not fail.
StringBuffer &getStoreFailure(StringBuffer &out);
