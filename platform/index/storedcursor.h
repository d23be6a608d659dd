// Places in index files, in a form that another process can read. They are stored as the u8 1, their u32 number, and a
// u64 that identifies the files; then for each place the u16 number of the key, the u64 number of the next unread row,
// and the u32 node of a leaf that holds this row or the one before it.
#pragma once

#include "platform/core/types.h"
#include <vector>

class MemoryBuffer;

namespace keyfile {

struct StoredPlace
{
    uint16_t key;
    uint64_t row;
    uint32_t leaf;
};

void writeCursors(MemoryBuffer &out, uint64_t files, const std::vector<StoredPlace> &places);
// Throws errorIndexCursor if these are no such places, or if they belong to other files.
std::vector<StoredPlace> readCursors(MemoryBuffer &in, uint64_t files, const char *fileName);
[[noreturn]] void throwForeignCursor(const char *fileName);

} // namespace keyfile
