#pragma once

#include "platform/io/file.h"
#include "platform/runtime/conversions.h"
#include "platform/store/filedesc.h"
#include "platform/store/filemark.h"

#include <algorithm>
#include <map>
#include <string>

/// Remembers the files that were on this machine's disk when the logical file was resolved.
class FilesOnDisk
{
public:
    void add(IFileDescriptor &file)
    {
        for (unsigned i = 0; i < file.countParts(); ++i)
            for (unsigned copy = 0; copy < file.queryPartAt(i)->countCopies(); ++copy) {
                StringBuffer path;
                const FileStamp stamp = getFileStamp(file.queryPartAt(i)->getLocalPath(path, copy).text());
                if (stamp.exists())
                    found.emplace(path.text(), stamp);
            }
    }
    bool any() const { return !found.empty(); }
    /// Returns whether other files have these paths now. A missing file does not count, because it may come back and is
    /// open until then. A copy that the node has made does not count, either.
    bool areReplaced() const
    {
        return std::any_of(found.begin(), found.end(), [](const auto &file) {
            FileStamp now = getFileStamp(file.first.c_str());
            try {
                return now.exists() && !(now == file.second) && !isCopy(file.first.c_str(), now);
            } catch (IException *e) { // the next look may tell
                e->Release();
                return false;
            }
        });
    }
    /// Returns whether all sizes and times are unchanged. The files may have been replaced nevertheless. This is also
    /// true if all files are on other machines.
    bool lookUnchanged() const
    {
        return std::all_of(found.begin(), found.end(), [](const auto &file) {
            const FileStamp now = getFileStamp(file.first.c_str());
            return now.modifiedNs == file.second.modifiedNs && now.size == file.second.size;
        });
    }
    hash64_t addHash64(hash64_t hash) const
    {
        for (const auto &[path, stamp] : found) {
            const int64_t version[] = {stamp.modifiedNs, int64_t(stamp.size)};
            hash = rtlHash64Data(sizeof(version), version, hash);
        }
        return hash;
    }

private:
    std::map<std::string, FileStamp> found; // by path
};
