// The question of an agent about a file, sent to the server that has sent it a request, and the server's answer.
#pragma once

#include "kzn/kznfile/subfile.h"
#include "platform/core/clock.h"

#include <cstring>

class MemoryBuffer;

/// The names of paths differ by case, and those of the catalogue do not.
inline bool isSameFileName(const char *one, const char *other)
{
    return strchr(one, '/') ? !strcmp(one, other) : equalNoCase(one, other);
}

struct FileQuestion
{
    bool isOpt;       // whether the file may be missing
    bool isLocal;     // whether only the parts of the agent's channel are wanted
    const char *name; // borrowed; points into the question if that was read

    void write(MemoryBuffer &out) const;
    /// Returns false if the question is malformed.
    bool read(const void *question, unsigned length);
};

struct FileAnswer
{
    bool isIndex = false;
    bool isSuper = false;
    CDateTime timeStamp;
    unsigned checkSum = 0;
    offset_t size = 0;
    std::vector<SubFile> subFiles;
    Linked<IPropertyTree> properties; // may be null

    void write(MemoryBuffer &out, unsigned channel, bool isLocal) const;
    /// Reads an answer, which may be packed.
    void read(MemoryBuffer &in, const char *fileName);
};

/// An answer has to fit into one datagram, so this packs the answer for a file with many parts.
void packFileAnswer(MemoryBuffer &answer);
