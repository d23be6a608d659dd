// What an agent asks the server that sent it a request of a file, and what that answers.
#pragma once

#include "kzn/kznfile/subfile.h"
#include "platform/core/clock.h"

class MemoryBuffer;

struct FileQuestion
{
    bool isOpt;       // it may be missing
    bool isLocal;     // only the parts of the agent's channel are wanted
    const char *name; // borrowed; of a question that was read in its bytes

    void write(MemoryBuffer &out) const;
    /// False: it is malformed.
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
    /// Also of one that is packed.
    void read(MemoryBuffer &in, const char *fileName);
};

/// An answer has to fit one datagram: that of a file of many parts is packed.
void packFileAnswer(MemoryBuffer &answer);
