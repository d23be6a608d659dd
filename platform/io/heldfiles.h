// Files as they were at one moment, for processes that read them one after another.
//
// Whoever replaces a file gives its name to another one, and a file that is open stays as it was. So one process, the
// keeper, opens all files together, and the readers ask it for them by their names. A file that is written in place
// changes for its readers, too, but the keeper can tell afterwards.
#pragma once
#include "platform/core/clock.h"
#include "platform/core/descriptor.h"
#include "platform/io/file.h"

#include <map>
#include <optional>
#include <set>
#include <string>

class HeldFiles
{
public:
    using Names = std::set<std::string>;

    /// Closes all files, and opens those of these names that exist. Returns a file that changes just now: call it again
    /// after a moment to find it whole, and with it others that are replaced together. Returns an empty text if all
    /// files were there at the same moment.
    std::string open(const Names &names);
    /// Gives the files to a reader until it ends. Returns all names for which it has asked. If a name is new, its file
    /// is opened now, and is held for other readers, too.
    Names serve(int reader);
    /// Returns whether a reader was refused a new name, because its file may be newer than the others. They all have to
    /// be opened again.
    bool areOutdated() const { return hasRefused; }

    /// Returns nothing if the file is not held.
    std::optional<hash64_t> getHash(const std::string &name);
    /// Returns whether the file was written in place since it was opened.
    bool hasChanged(const std::string &name) const;

private:
    struct File
    {
        explicit File(const char *path);
        bool isOpen() const { return descriptor.query() >= 0; }

        const Descriptor descriptor; // closed if there is no regular file at the path
        FileStamp stamp;
        std::optional<hash64_t> hash; // of the content
    };

    File *hold(const std::string &name); // null: there is no such file
    std::string findReplaced() const;    // returns a name that leads to another file now
    bool isOfSameMoment(const File &newest);
    void answer(int reader, const std::string &name);

    std::map<std::string, File> files; // all are open
    bool hasRefused = false;
    // The last look at all files, which has found them in place.
    int64_t lookedAtNs = 0; // since 1970; 0: there was none
    ElapsedTimer sinceLook;
    uint64_t lookNs = 0; // how long it took
};

/// Returns a path without parts that mean nothing, such as "./". Files are held under these names.
std::string getPlainPath(const char *path);

// ---- For readers ----------------------------------------------------------------------------------------------------

/// From then on, this process reads each file as it was at first, even if it opens it again. `keeper` is the other end
/// of the socket that the keeper serves. Without a keeper, the process holds the files itself. Call this before there
/// are other threads. Only the first call has an effect.
void readHeldFiles(int keeper = -1);
/// Returns the path at which this process has to read a file. This is `path` itself if the process does not hold files,
/// or if the file does not exist.
std::string findHeldFile(const char *path);
/// Tells the keeper that this process has replaced the file. Readers that ask later get the new one.
void noteWrittenFile(const char *path);
