#pragma once

#include "platform/core/text.h"
#include "platform/core/types.h"
#include "platform/runtime/meta.h"
#include "platform/store/filedesc.h"

#include <vector>

class MemoryBuffer;

/// One of the files that a resolved file consists of.
struct SubFile
{
    StringAttr name;
    Linked<IFileDescriptor> descriptor; // null: none of its parts are for this node
    Linked<IFileDescriptor> remote;     // where it was copied from; may be null
    int formatCrc = 0;                  // of the stored rows; 0: unknown
    Linked<IOutputMetaData> layout;     // of the stored rows; null: unknown

    unsigned countParts() const { return descriptor ? descriptor->countParts() : 0; }
    /// Without the top-level key that ends an index of several parts.
    unsigned countKeyParts() const { return countParts() > 1 ? countParts() - 1 : countParts(); }
};

/// Part `part` (from 0) of any file belongs to this channel, or to channel 0, which has all.
bool isPartOfChannel(unsigned part, unsigned channel);

/// Reads from the descriptor what is stored.
SubFile describeSubFile(const char *name, IFileDescriptor *descriptor, IFileDescriptor *remote);
/// The same with the layout of the last one of `others`, if their rows are equal.
SubFile shareLayout(SubFile sub, const std::vector<SubFile> &others);

// What an agent gets to know of them. `isLocal`: only the parts of its channel, and no top-level key.
void writeSubFiles(MemoryBuffer &out, const std::vector<SubFile> &subFiles, unsigned channel, bool isLocal,
                   bool isIndex);
std::vector<SubFile> readSubFiles(MemoryBuffer &in, const char *fileName);
