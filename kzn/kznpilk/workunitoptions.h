// Options that a workunit sets for the process that runs it.
#pragma once

#include "platform/tree/tree.h"

/// Each debug value "quirn:NAME" of the workunit becomes the attribute "@NAME" of `config`. Needs the cluster store.
void applyWorkunitOptions(const char *wuid, IPropertyTree *config);
