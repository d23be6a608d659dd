#pragma once

#include "platform/core/text.h"
#include "platform/io/descriptor.h"
#include "platform/io/file.h"

#include <memory>

/// Stands for new data files until it is settled whether the catalogue has them, and for old ones while they go: a
/// hidden file beside them, locked as long as its process lives. The names of the files end in one random text, its
/// suffix, by which they and their entry of the catalogue are known. What a killed process has left is cleared away by
/// the next writer in that directory.
class FileMark
{
public:
    /// In a directory that exists. Where nothing can be locked there is no mark. `isOffered`: the catalogue may have
    /// the files already.
    FileMark(const char *directory, const char *suffix, bool isOffered);

    void offer();  // from here on the catalogue may have them
    void settle(); // they are published or gone; without this the next writer finds out

private:
    StringBuffer path;
    std::unique_ptr<Descriptor> lock;
};

StringBuffer getUniqueSuffix();
/// At the end of a name; null: it has none.
const char *findUniqueSuffix(const char *path);

/// Removes what killed writers have left there, except for files that the catalogue has.
void clearAbandonedFiles(const char *directory);

/// Notes that this node is about to put a copy of a published file there. Nothing for names without a suffix: the next
/// version takes their place.
void markCopyOfVersion(const char *path);
/// Removes the copies that were noted there and whose files the catalogue does not have any more.
void clearOldCopies(const char *directory);

/// Notes, for names that every version has, that what has this size and time there is a copy that a node has made.
void markCopyOfName(const char *path, const FileStamp &copy);
/// Also on another machine. `present`: what lies there.
bool isCopy(const char *path, FileStamp &present);
