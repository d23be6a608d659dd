#pragma once

#include "kzn/kzn/settings.h"
#include "kzn/kznfile/filecache.h"
#include "platform/threads/lock.h"

#include <algorithm>
#include <string>
#include <vector>

/// The parts that were opened for a file.
class OpenedParts
{
public:
    void add(std::vector<Owned<ILazyFileIO>> opened, unsigned channel)
    {
        LockScope block(lock);
        for (Owned<ILazyFileIO> &part : opened)
            parts.push_back({std::move(part), channel});
    }
    bool areRestored() const
    {
        LockScope block(lock);
        return std::any_of(parts.begin(), parts.end(), [](const Part &part) { return part.file->isRestored(); });
    }
    bool areLeftAlone() const
    {
        LockScope block(lock);
        return std::any_of(parts.begin(), parts.end(), [](const Part &part) { return part.file->isLeftAlone(); });
    }
    bool areSound() const
    {
        LockScope block(lock);
        return std::all_of(parts.begin(), parts.end(), [](const Part &part) { return part.file->getFault().empty(); });
    }
    /// Returns the fault of a part for which agents cannot be asked. If this node's agents answer others, too, all
    /// nodes miss a part that only agents read.
    std::string findFault() const
    {
        std::string found;
        LockScope block(lock);
        for (size_t i = 0; i < parts.size() && found.empty(); ++i)
            if ((localAgent || !parts[i].channel) && !parts[i].file->isLeftAlone())
                found = parts[i].file->getFault();
        return found;
    }

private:
    struct Part
    {
        Owned<ILazyFileIO> file;
        unsigned channel; // that reads it; 0: the server
    };
    mutable Mutex lock;
    std::vector<Part> parts GUARDED_BY(lock);
};
