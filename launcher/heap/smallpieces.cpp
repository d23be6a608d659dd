// Small pieces of memory for C++ objects. A small request takes and gives back a hundred of them, always of the same
// few sizes. So each thread keeps some that it was given back, and hands them out in ten instructions; the heap behind
// it needs 30 to give a piece and 35 to take it. All programs of the engine have this in front of their heap.
//
// A kept piece may have come from any thread: it is an ordinary one of the heap, as large as its kind.

#include <algorithm>
#include <cstdlib>
#include <new>

namespace {

constexpr size_t step = 16, numKinds = 256;                        // up to 4 KiB
constexpr size_t kindOf(size_t size) { return (size - 1) / step; } // none for 0
constexpr size_t mostKept = 0x20000 / step;                        // by a thread

struct Piece
{
    Piece *next;
};

/// A thread's.
struct KeptPieces
{
    Piece *latest[numKinds];
    size_t room; // for so many steps; 0 before the first use, and after the thread's end
    bool hasEnded;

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

struct ThreadEnd
{
    void watch() {} // its first use on a thread
    ~ThreadEnd()
    {
        kept.hasEnded = true;
        kept.room = 0;
        kept.giveAll();
    }
};
thread_local ThreadEnd threadEnd;

/// Gives back all that the thread has: what it needs is there again after one request.
bool makeRoom()
{
    if (kept.hasEnded)
        return false;
    threadEnd.watch();
    kept.giveAll();
    kept.room = mostKept;
    return true;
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
    if (piece && kindOf(size) < numKinds && makeRoom())
        operator delete(piece, size);
    else
        free(piece);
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

// Its pieces come back to the same function.
void *operator new(size_t size, const std::nothrow_t &) noexcept
{
    try {
        return operator new(size);
    } catch (const std::bad_alloc &) {
        return nullptr;
    }
}
void operator delete(void *piece, const std::nothrow_t &) noexcept { free(piece); }
