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
    Linked<IFileDescriptor> descriptor; // null if none of its parts are for this node
    Linked<IFileDescriptor> remote;     // the file that it was copied from; may be null
    int formatCrc = 0;                  // for the stored rows; 0 if unknown
    Linked<IOutputMetaData> layout;     // for the stored rows; null if unknown

    unsigned countParts() const { return descriptor ? descriptor->countParts() : 0; }
    /// Does not count the top-level key, which is the last part of an index with several parts.
    unsigned countKeyParts() const { return countParts() > 1 ? countParts() - 1 : countParts(); }
};

/// Returns whether part `part` (from 0) of a file belongs to this channel. Channel 0 has all parts.
bool isPartOfChannel(unsigned part, unsigned channel);

/// Reads from the descriptor what the file contains.
SubFile describeSubFile(const char *name, IFileDescriptor *descriptor, IFileDescriptor *remote);
/// Uses the layout of the last one of `others` if both have equal rows.
SubFile shareLayout(SubFile sub, const std::vector<SubFile> &others);

// These write and read what an agent needs to know about subfiles. With `isLocal`, this is only the parts of its
// channel, without the top-level key.
void writeSubFiles(MemoryBuffer &out, const std::vector<SubFile> &subFiles, unsigned channel, bool isLocal,
                   bool isIndex);
std::vector<SubFile> readSubFiles(MemoryBuffer &in, const char *fileName);
