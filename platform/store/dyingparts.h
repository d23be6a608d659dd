#pragma once

#include "platform/store/backend.h"
#include "platform/store/filedesc.h"
#include "platform/store/filemark.h"

#include <memory>
#include <set>
#include <string>
#include <vector>

using Paths = std::set<std::string>;

/// Returns the paths as they are in the catalogue. If the catalogue belongs to a single machine, also returns them as
/// local paths, because the address of the machine may have changed.
Paths getPaths(IFileDescriptor &file);

/// Parts that are deleted as soon as the catalogue has no entry for them. If the process is killed on the way, their
/// marks tell the next writer to delete them.
///
/// A process can only delete the parts on its own machine. For each part on another machine it creates an entry
/// "OldParts/File[@name='//HOST/PATH']", and the node there removes both (removeOldParts).
class DyingParts
{
public:
    explicit DyingParts(IFileDescriptor &file, const Paths &except = {});
    /// Adds what has to be written in the same change that removes the entries of the parts. The writes point into this
    /// object.
    void addWrites(std::vector<StoreWrite> &out) const;
    void remove();
    void spare();

private:
    std::vector<std::string> paths, leftToOthers;
    std::vector<std::unique_ptr<FileMark>> marks;
};
