#include "platform/threads/lock.h"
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
    static void drop(Piece *piece);
};

namespace {

constexpr unsigned elementsWithoutRoom = 500;
constexpr size_t largestInRoom = 2048;

// Keeps pieces for the next large request, because mapping new memory takes longer than filling it. Each thread keeps a
// few, so that most accesses need no lock. The list is stored in the pieces themselves, because elements are released
// even when memory is short.
class KeptPieces
{
public:
    explicit constexpr KeptPieces(unsigned most) : room(most) {}
    void end()
    {
        while (void *piece = take())
            free(piece);
        room = 0; // pieces that are released later are freed immediately
    }
    bool put(void *piece)
    {
        if (!room)
            return false;
        --room;
        last = new (piece) Kept{last};
        return true;
    }
    void *take()
    {
        if (!last)
            return nullptr;
        ++room;
        return std::exchange(last, last->next);
    }

private:
    struct Kept
    {
        Kept *next;
    };
    Kept *last = nullptr;
    unsigned room; // how many more pieces it can keep
};
/// Elements may still be released while the thread's objects are destroyed. This variable has no destructor, so it
/// stays valid.
constinit thread_local KeptPieces ownPieces(16);
struct OwnPiecesEnd
{
    void watch() {} // the first call on a thread creates the object
    ~OwnPiecesEnd() { ownPieces.end(); }
};
thread_local OwnPiecesEnd ownPiecesEnd;
Mutex sharedPiecesLock;
KeptPieces sharedPieces GUARDED_BY(sharedPiecesLock)(256);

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
    void *place = ownPieces.take();
    if (!place) {
        LockScope lock(sharedPiecesLock);
        place = sharedPieces.take();
    }
    if (!place)
        place = malloc(size);
    if (!place)
        throwOutOfMemory(size);
    return new (place) Piece;
}

void ElementRoom::Piece::drop(Piece *piece)
{
    ownPiecesEnd.watch();
    if (ownPieces.put(piece))
        return;
    LockScope lock(sharedPiecesLock);
    bool kept = sharedPieces.put(piece);
    lock.leave();
    if (!kept)
        free(piece);
}

void *ElementRoom::take(size_t elementSize, unsigned flags, uint16_t &offset)
{
    offset = 0;
    if (elementSize > largestInRoom || (flags & ipt_lowmem) || (!piece && ++seen < elementsWithoutRoom))
        return nullptr;
    auto rounded = uint32_t((elementSize + 7) & ~size_t(7));
    if (!piece || used + rounded > Piece::size) {
        leave();
        piece = Piece::make();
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
    uint32_t excess = Piece::held - std::exchange(given, 0);
    if (piece->living.fetch_sub(excess, std::memory_order_acq_rel) == excess)
        Piece::drop(piece);
    piece = nullptr;
}

void ElementRoom::giveBack(void *element, uint16_t offset)
{
    auto *piece = reinterpret_cast<Piece *>(static_cast<char *>(element) - size_t(offset) * 8);
    if (piece->living.fetch_sub(1, std::memory_order_acq_rel) == 1)
        Piece::drop(piece);
}
