/*
 * Small elements share 64 KB pieces, each with an atomic count of its living elements. The room
 * counts what it hands out in a plain field and settles this with the piece only in leave(). After
 * that, whichever brings the count to zero, the room or the last giveBack(), frees the piece.
 */
#include "platform/tree/element.h"
#include "platform/tree/reader.h"

#include <new>
#include <utility>

struct ElementRoom::Piece
{
    static constexpr uint32_t size = 0x10000; // a 16-bit offset can reach all of it
    static constexpr uint32_t held = 0x80000000;

    // Includes `held` while elements are added, so that the piece is not dropped early.
    std::atomic<uint32_t> living{held};

    static Piece *make();
};

namespace {

constexpr unsigned elementsWithoutRoom = 500;
constexpr size_t largestInRoom = 2048;

// Watches nest within a thread, so they must end in reverse order of creation.
thread_local TreeMemoryWatch *watch = nullptr;

} // namespace

TreeMemoryWatch::TreeMemoryWatch(std::function<void(size_t)> notePiece)
    : notePiece(std::move(notePiece)), outer(std::exchange(watch, this))
{
}

TreeMemoryWatch::~TreeMemoryWatch() { watch = outer; }

void TreeMemoryWatch::note(size_t bytes)
{
    if (watch)
        watch->notePiece(bytes);
}

ElementRoom::Piece *ElementRoom::Piece::make()
{
    TreeMemoryWatch::note(size);
    void *place = malloc(size);
    if (!place)
        throwOutOfMemory(size);
    return new (place) Piece;
}

void *ElementRoom::take(size_t elementSize, unsigned flags, uint16_t &offset)
{
    offset = 0;
    // Without a piece, the first 499 small elements get null, and the 500th starts one.
    if (elementSize > largestInRoom || (flags & ipt_lowmem) || (!piece && ++seen < elementsWithoutRoom))
        return nullptr;
    auto rounded = uint32_t((elementSize + 7) & ~size_t(7));
    if (!piece || used + rounded > Piece::size) {
        leave();
        piece = Piece::make();
        // Skipping the header keeps each offset at 1 or more, since 0 means a separate block.
        used = 8;
        static_assert(sizeof(Piece) <= 8);
    }
    offset = uint16_t(used / 8);
    void *place = reinterpret_cast<char *>(piece) + used;
    used += rounded;
    ++given;
    return place;
}

void ElementRoom::leave()
{
    if (!piece)
        return;
    // With 3 given and 1 returned, `living` goes from held - 1 to 2. With all 3 returned, it
    // equals `excess`.
    uint32_t excess = Piece::held - std::exchange(given, 0);
    if (piece->living.fetch_sub(excess, std::memory_order_acq_rel) == excess)
        free(piece);
    piece = nullptr;
}

void ElementRoom::giveBack(void *element, uint16_t offset)
{
    auto *piece = reinterpret_cast<Piece *>(static_cast<char *>(element) - size_t(offset) * 8);
    if (piece->living.fetch_sub(1, std::memory_order_acq_rel) == 1)
        free(piece);
}
