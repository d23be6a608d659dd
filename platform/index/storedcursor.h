// Places in index files for another process: u8 form 1, u32 their number, u64 which files; then for each u16 number of
// the key, u64 number of the next unread row, u32 node of a leaf that holds it or the row before.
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
// Fails as errorIndexCursor when they are none, or of other files.
std::vector<StoredPlace> readCursors(MemoryBuffer &in, uint64_t files, const char *fileName);
[[noreturn]] void throwForeignCursor(const char *fileName);

} // namespace keyfile
