#pragma once

#include "kzn/kznfile/lazyfile.h"
#include "platform/io/file.h"
#include "platform/runtime/conversions.h"
#include "platform/store/filedesc.h"

#include <algorithm>
#include <map>
#include <string>

/// Remembers the files that were on this machine's disk when the logical file was resolved, and which were missing.
class FilesOnDisk
{
public:
    void add(IFileDescriptor &file)
    {
        for (unsigned i = 0; i < file.countParts(); ++i) {
            IPartDescriptor &part = *file.queryPartAt(i);
            const bool mayArrive = !part.queryProperties().queryAttribute("@modified"); // others may come as copies
            for (unsigned copy = 0; copy < part.countCopies(); ++copy) {
                StringBuffer path;
                const auto stamp = lookAtFile(part.getLocalPath(path, copy).text());
                if (!stamp || stamp->exists() || mayArrive)
                    found.emplace(path.text(), stamp.value_or(FileStamp()));
            }
        }
    }
    bool any() const { return !found.empty(); }
    /// Returns whether other files have these paths now. A file that has gone does not count, because it may come back
    /// and is open until then. But a file that cannot be examined any more does: whoever looks it up again gets an
    /// error, or the file that is there now.
    bool areReplaced() const
    {
        return std::any_of(found.begin(), found.end(), [](const auto &file) {
            try {
                FileStamp now = getFileStamp(file.first.c_str());
                return now.exists() && !(now == file.second);
            } catch (IException *e) {
                e->Release();
                return file.second.exists();
            }
        });
    }
    /// Returns whether all sizes and times are unchanged. The files may have been replaced nevertheless. This is also
    /// true if all files are on other machines.
    bool lookUnchanged() const
    {
        return std::all_of(found.begin(), found.end(), [](const auto &file) {
            const FileStamp now = lookAtFile(file.first.c_str()).value_or(FileStamp());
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
    std::map<std::string, FileStamp> found; // by path; the stamp is empty if the file was missing or not readable
};
