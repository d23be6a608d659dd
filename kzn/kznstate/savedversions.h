// What a node keeps besides the published queries: the versions that it serves, and the versions that other nodes may
// still ask its agents for. They are saved in its local state, so that a node that was killed starts with everything
// that it had reported.
#pragma once

#include "kzn/kznstate/packagesetwatcher.h"

class IQuirnPilkHelper;

/// Returns a new tree. `served` is served instead of `latest`, and may be null. `needed` has the versions that the
/// servers of all nodes need; null: they may need any.
[[nodiscard]] IPropertyTree *describeVersions(const CQuirnPackageSetWatcher &latest,
                                              const CQuirnPackageSetWatcher *served, const QueryVersions *needed);
/// Loads versions that could not be loaded while they were the latest. Other nodes serve them all the same, and ask
/// this node's agents, too.
void loadMissedVersions(const CQuirnPackageSetWatcher &latest);
/// Loads what the node served when it stopped. The agents of other versions are added to the replaced ones.
Owned<const CQuirnPackageSetWatcher> loadSavedVersions(IQuirnPilkHelper &pilk);
