#pragma once

#include "platform/core/text.h"
#include "platform/io/descriptor.h"

#include <memory>

/// Marks a file that is being written, by its name and by a lock that goes with the process: what a killed writer has
/// left behind is told by it, and the next writer in that directory removes it.
class UnfinishedFile
{
public:
    /// Makes it, empty, in a directory that exists. Where nothing can be locked it is made by its writer, without a
    /// mark.
    explicit UnfinishedFile(const char *finishedPath);

    const char *queryPath() const { return path.text(); }

private:
    StringBuffer path;
    std::unique_ptr<Descriptor> lock;
};

/// Never one whose writer lives.
void removeAbandonedFiles(const char *directory);
