/*
 * Packs places in index files into a buffer field by field, and unpacks them in the same order
 * after checking that they belong to the files at hand.
 */
#include "platform/index/storedcursor.h"
#include "platform/core/buffer.h"
#include "platform/index/keyindex.h"

namespace keyfile {

constexpr byte cursorForm = 1;
// These add up the stored fields; sizeof(StoredPlace) may include padding.
constexpr size_t headSize = 1 + 4 + 8, placeSize = 2 + 8 + 4;

void throwForeignCursor(const char *fileName)
{
    throwErrorf(errorIndexCursor, "Index cursor does not fit %s", fileName);
}

void writeCursors(MemoryBuffer &out, uint64_t files, const std::vector<StoredPlace> &places)
{
    out.ensureCapacity(headSize + places.size() * placeSize);
    out.append(cursorForm).append(uint32_t(places.size())).append(files);
    for (const StoredPlace &place : places)
        out.append(place.key).append(place.row).append(place.leaf);
}

std::vector<StoredPlace> readCursors(MemoryBuffer &in, uint64_t files, const char *fileName)
{
    if (in.remaining() < headSize)
        throwForeignCursor(fileName);
    byte form;
    uint32_t count;
    uint64_t storedFiles;
    in.read(form).read(count).read(storedFiles);
    // The count has to fit the bytes that are left before it sizes the vector: two places need 28.
    // As a 64-bit product it cannot overflow.
    if (form != cursorForm || storedFiles != files || uint64_t(count) * placeSize > in.remaining())
        throwForeignCursor(fileName);
    std::vector<StoredPlace> places(count);
    for (StoredPlace &place : places)
        in.read(place.key).read(place.row).read(place.leaf);
    return places;
}

} // namespace keyfile
