// Options that a workunit sets for the process that runs it.
#pragma once

#include "platform/tree/tree.h"

/// Sets the attribute "@NAME" of `config` for each debug value "quirn:NAME" of the workunit. Needs the cluster store.
void applyWorkunitOptions(const char *wuid, IPropertyTree *config);
