// What a node has beside what is published: the versions that it serves, and those that other nodes may still ask its
// agents for. They stand in its local state, so that a node that was killed starts with all that it had told.
#pragma once

#include "kzn/kznstate/packagesetwatcher.h"

class IQuirnPilkHelper;

/// New. `served`: in the place of `latest`; may be null. `needed`: by the servers of all nodes; null: any may be.
[[nodiscard]] IPropertyTree *describeVersions(const CQuirnPackageSetWatcher &latest,
                                              const CQuirnPackageSetWatcher *served, const QueryVersions *needed);
/// What could not be loaded while it was the latest is served by others all the same: they ask this node's agents, too.
void loadMissedVersions(unsigned numChannels);
/// What the node served when it ended. The agents of other versions join those that were replaced.
Owned<const CQuirnPackageSetWatcher> loadSavedVersions(IQuirnPilkHelper &pilk, unsigned numChannels);
