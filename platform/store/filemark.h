#pragma once

#include "platform/core/descriptor.h"
#include "platform/core/text.h"
#include "platform/io/file.h"

#include <memory>

/// A mark is a hidden file in the directory of data files, and is locked as long as its process lives. It exists while
/// new files are not known to be in the catalogue, and while old files are being deleted. All names of these files end
/// with the same random text, the suffix, which also identifies their entry in the catalogue. If a process is killed,
/// the next writer in the directory removes its files.
class FileMark
{
public:
    /// The directory has to exist. If files cannot be locked there, there is no mark. `isOffered`: the files may be in
    /// the catalogue already.
    FileMark(const char *directory, const char *suffix, bool isOffered);

    void offer();  // to be called before the files can get into the catalogue
    void settle(); // call this when the files are published or deleted; otherwise the next writer has to find out

private:
    StringBuffer path;
    std::unique_ptr<Descriptor> lock;
};

StringBuffer getUniqueSuffix();
/// Returns the suffix at the end of a name, or null if there is none.
const char *findUniqueSuffix(const char *path);

/// Removes the files of killed writers from a directory, except those in the catalogue.
void clearAbandonedFiles(const char *directory);

/// Notes that this node is going to store a copy of a published file at this path. Does nothing for names without a
/// suffix, as their next version replaces them.
void markCopyOfVersion(const char *path);
/// Removes the noted copies in this directory whose files are no longer in the catalogue.
void clearOldCopies(const char *directory);
