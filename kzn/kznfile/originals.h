// Parts that this node reads from other machines, or has copied from there, and whose times nobody has published: only
// a look at their originals tells that they were replaced.
#pragma once

#include "platform/core/refcount.h"
#include "platform/io/file.h"

#include <string>
#include <vector>

class CQuirnLazyFileIO;

struct SourcePlace
{
    std::string name; // "//host/path"
    bool isPeer;      // a node of this cluster, which may have no more than a copy

    bool operator==(const SourcePlace &) const = default;
};
using SourcePlaces = std::vector<SourcePlace>;

/// What lies at each place now; none where there is no original. The machines are asked side by side. One that has not
/// answered after `kestroveLookupTimeout` has none, and is left alone until it does answer.
std::vector<FileStamp> findOriginals(const SourcePlaces &places);
bool isSilent(const char *place); ///< on such a machine

/// Lets them know what has taken the place of their originals.
void lookAtOriginalsOf(const std::vector<Owned<CQuirnLazyFileIO>> &files);
