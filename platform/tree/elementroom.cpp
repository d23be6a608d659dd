#include "platform/threads/lock.h"
#include "platform/tree/element.h"
#include "platform/tree/reader.h"

#include <new>
#include <utility>

struct ElementRoom::Piece
{
    static constexpr uint32_t size = 0x10000; // reached by a 16-bit offset
    static constexpr uint32_t held = 0x80000000;

    std::atomic<uint32_t> living{held}; // `held` as long as elements are added, for those given out meanwhile

    static Piece *make();
    static void drop(Piece *piece);
};

namespace {

constexpr unsigned elementsWithoutRoom = 500;
constexpr size_t largestInRoom = 2048;

// Pieces are kept for the next large request: mapping fresh memory takes longer than filling it. Each thread has a few,
// so that most need no lock. They are linked through themselves, as elements are also released when memory is short.
class KeptPieces
{
public:
    explicit constexpr KeptPieces(unsigned most) : room(most) {}
    void end()
    {
        while (void *piece = take())
            free(piece);
        room = 0; // whatever is released later is freed at once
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
    unsigned room; // for so many more
};
/// Elements may still be released while the thread's objects go: this outlives them, as it has no destructor.
constinit thread_local KeptPieces ownPieces(16);
struct OwnPiecesEnd
{
    void watch() {} // its first use on a thread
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

ElementRoom::Piece *ElementRoom::Piece::make()
{
    if (watch)
        watch->notePiece(size);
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
