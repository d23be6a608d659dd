// Small pieces of memory for C++ objects. A small request allocates and frees a hundred of them, always of the same few
// sizes. So each thread keeps some of the pieces that it frees, and reuses them within ten instructions. The heap
// itself needs 30 to allocate a piece and 35 to free it. All programs of the engine have this layer above their heap.
//
// A kept piece may have been allocated by any thread: it is an ordinary piece of the heap, of the full size of its
// kind.

#include "platform/core/threadend.h"

#include <algorithm>
#include <cstdlib>
#include <new>

namespace {

constexpr size_t step = 16, numKinds = 256;                        // up to 4 KiB
constexpr size_t kindOf(size_t size) { return (size - 1) / step; } // not for size 0
constexpr size_t mostKept = 0x20000 / step;                        // by one thread

struct Piece
{
    Piece *next;
};

/// The pieces that one thread keeps.
struct KeptPieces
{
    Piece *latest[numKinds];
    size_t room; // in steps

    void giveAll()
    {
        for (Piece *&first : latest)
            while (Piece *piece = first) {
                first = piece->next;
                free(piece);
            }
    }
};
constinit thread_local KeptPieces kept{};

void endThread()
{
    kept.room = 0;
    kept.giveAll();
}

/// Frees all pieces that the thread keeps. After one request, the thread has the pieces that it needs again.
void makeRoom()
{
    callAtThreadEnd<endThread>();
    kept.giveAll();
    kept.room = mostKept;
}

[[gnu::noinline]] void *takeFromHeap(size_t size)
{
    if (const size_t kind = kindOf(size); kind < numKinds)
        size = (kind + 1) * step;
    for (;;) {
        if (void *piece = malloc(std::max(size, step)))
            return piece;
        const std::new_handler handler = std::get_new_handler();
        if (!handler)
            throw std::bad_alloc();
        handler();
    }
}

[[gnu::noinline]] void giveToHeap(void *piece, size_t size) noexcept
{
    if (!piece || kindOf(size) >= numKinds)
        return free(piece);
    makeRoom();
    operator delete(piece, size);
}

} // namespace

void *operator new(size_t size)
{
    const size_t kind = kindOf(size);
    if (kind < numKinds)
        if (Piece *piece = kept.latest[kind]) {
            kept.latest[kind] = piece->next;
            kept.room += kind + 1;
            return piece;
        }
    return takeFromHeap(size);
}

void operator delete(void *piece, size_t size) noexcept
{
    const size_t kind = kindOf(size);
    if (!piece || kind >= numKinds || kept.room <= kind)
        return giveToHeap(piece, size);
    kept.latest[kind] = new (piece) Piece{kept.latest[kind]};
    kept.room -= kind + 1;
}

void operator delete(void *piece) noexcept { free(piece); }

// Pieces from this function are freed in the same way as others.
void *operator new(size_t size, const std::nothrow_t &) noexcept
{
    try {
        return operator new(size);
    } catch (const std::bad_alloc &) {
        return nullptr;
    }
}
void operator delete(void *piece, const std::nothrow_t &) noexcept { free(piece); }
