// Junctions that bring strands together again.

#include "platform/core/error.h"
#include "platform/core/keptfailure.h"
#include "platform/rowmem/rowmem.h"
#include "platform/streams/junctions.h"
#include "platform/threads/readingrun.h"
#include "platform/threads/thread.h"

#include <vector>

using quirnmem::RowArray;

namespace {

/// Collects rows from several strands. One thread for each input fills chunks with rows, and the reader takes the
/// chunks in the required order.
///
/// At most `maxWaiting` full chunks of an input wait. The threads start at the first read and end before stop returns.
class Collector : public CInterfaceOf<IStrandJunction>
{
public:
    Collector(const JunctionOptions &options, unsigned numInputs, CollectOrder collectOrder, StrandOrder *order);
    ~Collector() override { endThreads(); }

    void setInputStream(unsigned i, IEngineRowStream *stream) override
    {
        REQUIRE(i < feeds.size());
        feeds[i]->input = stream;
    }
    IEngineRowStream *queryOutputStream(unsigned i) override
    {
        REQUIRE(i == 0);
        return &output;
    }
    void forgetGroups() override { options.isGrouped = false; }
    void start() override { reset(); }
    void reset() override UNCHECKED_LOCKS; // nobody reads during the call

private:
    static constexpr unsigned maxWaiting = 2;

    /// Rows of one input. One or more sections may end after them; those after the first section are empty.
    struct Chunk
    {
        explicit Chunk(quirnmem::IRowManager *manager) : rows(manager) {}
        RowArray rows;
        unsigned sectionEnds = 0;
    };
    using ChunkPtr = std::unique_ptr<Chunk>;

    class Feed final : public IThreaded
    {
    public:
        Feed(Collector &owner, unsigned index) : owner(owner), index(index), thread("Strand", this) {}
        void threadmain() override;
        bool isEmpty() const { return !front && waiting.empty(); }

        Collector &owner;
        const unsigned index;
        CThreadedPersistent thread;
        IEngineRowStream *input = nullptr;

        ChunkPtr front; // belongs to the reader
        // The owner's lock guards these.
        std::deque<ChunkPtr> waiting;
        ChunkPtr spare;
        bool ended = false;

    private:
        void readAll();
        unsigned countSectionEnds(bool isMarker);
        void deliver(ChunkPtr &chunk);

        unsigned seenSections = 0;
    };

    class Output : public CInterfaceOf<IEngineRowStream> // a part of the junction
    {
    public:
        explicit Output(Collector &owner) : owner(owner) {}
        const void *nextRow() override { return owner.nextRow(); }
        void stop() override { owner.stop(); }
        void resetEOF() override { throwUnexpectedCall("resetEOF"); }

    private:
        Collector &owner;
    };

    const void *nextRow();
    bool findRow();
    void takeChunk() NEEDS_LOCK(lock);
    void leaveChunk();
    void waitForRows() NEEDS_LOCK(lock);
    Feed *chooseFeed(bool &ended);
    bool allEnded() const;
    void startThreads();
    void stop();
    void endThreads();

    JunctionOptions options;
    const CollectOrder collectOrder;
    Linked<StrandOrder> order;
    std::vector<std::unique_ptr<Feed>> feeds;
    Output output{*this};

    std::atomic<bool> stopping{false};
    Mutex lock; // also guards the guarded members of the feeds
    Condition rowsCame, roomCame;
    KeptFailure failure GUARDED_BY(lock);

    Mutex threadLock;   // guards the start and the end of the threads
    ReadingRun reading; // the run that the threads work for
    bool stopped GUARDED_BY(threadLock) = false;

    // Only the reader uses these.
    bool started = false;    // whether the threads were started
    bool afterGroup = true;  // whether another null would be the end
    Feed *current = nullptr; // the feed whose section or chunk is being read
    unsigned lastChosen = 0; // the index of the feed, plus 1
};

Collector::Collector(const JunctionOptions &options, unsigned numInputs, CollectOrder collectOrder, StrandOrder *order)
    : options(options), collectOrder(collectOrder), order(order)
{
    for (unsigned i = 0; i < numInputs; ++i)
        feeds.emplace_back(new Feed(*this, i));
}

// ---- The threads -----------------------------------------------------------------------------------------------

void Collector::Feed::threadmain()
{
    KeptFailure failed;
    try {
        readAll();
    } catch (...) {
        failed.keepCurrent();
    }
    LockScope block(owner.lock);
    if (failed) {
        if (!owner.failure)
            owner.failure = std::move(failed);
        owner.stopping = true;
        owner.reading.giveUp();
        owner.roomCame.notify_all();
    }
    ended = true;
    owner.rowsCame.notify_all();
}

void Collector::Feed::readAll()
{
    ChunkPtr chunk(new Chunk(&owner.options.rowManager));
    bool inGroup = false;
    seenSections = 0;
    while (!owner.stopping.load(std::memory_order_relaxed)) {
        const void *next = input->nextRow();
        const bool isMarker = next == queryEndOfSectionMarker();
        quirnmem::OwnedRow row(isMarker ? nullptr : next);
        if (unsigned ends = countSectionEnds(isMarker)) {
            chunk->sectionEnds = ends;
            deliver(chunk);
        }
        if (isMarker)
            continue;
        if (row) {
            chunk->rows.append(row.detach());
            inGroup = true;
        } else if (inGroup) {
            inGroup = false;
            if (owner.options.isGrouped)
                chunk->rows.append(nullptr);
        } else {
            break;
        }
        if (chunk->rows.length() >= owner.options.blockSize)
            deliver(chunk);
    }
    if (chunk->rows.length())
        deliver(chunk);
}

/// Returns how many sections ended before the entry that was just read.
unsigned Collector::Feed::countSectionEnds(bool isMarker)
{
    switch (owner.collectOrder) {
    case CollectOrder::byMarkers:
        return isMarker;
    case CollectOrder::byOrder: {
        unsigned ended = owner.order->sectionsEnded(index);
        return ended - std::exchange(seenSections, ended);
    }
    default:
        return 0;
    }
}

/// Waits until there is room, hands the chunk over, and leaves an empty one in its place.
void Collector::Feed::deliver(ChunkPtr &chunk)
{
    LockScope block(owner.lock);
    waitInRun(owner.roomCame, owner.lock,
              [&]() NEEDS_LOCK(owner.lock) { return waiting.size() < maxWaiting || owner.stopping; });
    if (!owner.stopping) {
        waiting.push_back(std::move(chunk));
        owner.rowsCame.notify_one();
        chunk = std::move(spare);
    }
    block.leave();
    if (!chunk)
        chunk.reset(new Chunk(&owner.options.rowManager));
    chunk->rows.clear();
    chunk->sectionEnds = 0;
}

void Collector::startThreads()
{
    LockScope block(threadLock);
    if (stopped)
        return;
    reading.begin();
    RunScope scope(&reading);
    for (auto &feed : feeds)
        feed->thread.start(true);
    started = true;
}

void Collector::endThreads()
{
    {
        LockScope block(lock);
        stopping = true;
        roomCame.notify_all();
        rowsCame.notify_all();
    }
    reading.giveUp();
    for (auto &feed : feeds)
        feed->thread.join(WAIT_FOREVER, false);
}

void Collector::stop()
{
    LockScope threadBlock(threadLock);
    if (std::exchange(stopped, true))
        return;
    endThreads();
    KeptFailure failed;
    for (auto &feed : feeds) {
        try {
            if (feed->input)
                feed->input->stop();
        } catch (...) {
            failed.keepCurrent();
        }
    }
    std::vector<std::deque<ChunkPtr>> queued;
    {
        LockScope block(lock);
        for (auto &feed : feeds)
            queued.push_back(std::move(feed->waiting));
    }
    queued.clear();
    failed.throwIfAny();
}

void Collector::reset()
{
    LockScope threadBlock(threadLock);
    endThreads();
    for (auto &feed : feeds) {
        feed->front.reset();
        feed->waiting.clear();
        feed->spare.reset();
        feed->ended = false;
    }
    failure.clear();
    stopping = stopped = started = false;
    afterGroup = true;
    current = nullptr;
    lastChosen = 0;
}

// ---- The reader ------------------------------------------------------------------------------------------------

const void *Collector::nextRow()
{
    for (;;) {
        if (!current || !current->front || !current->front->rows.length() || stopping.load(std::memory_order_relaxed)) {
            if (!findRow())
                return nullptr;
        }
        const void *row = current->front->rows.takeFirst();
        if (row || !afterGroup) {
            afterGroup = !row;
            return row;
        }
    }
}

/// Brings the next row of the required order to the front of the current feed. Returns false at the end.
bool Collector::findRow()
{
    if (!started)
        startThreads();
    LockScope block(lock);
    for (;;) {
        failure.throwIfAny();
        bool ended = stopping;
        if (!current && !ended)
            current = chooseFeed(ended);
        if (ended)
            return false;
        if (!current) // it is not known yet whose turn it is
            waitForRows();
        else if (!current->front)
            takeChunk();
        else if (current->front->rows.length())
            return true;
        else
            leaveChunk();
    }
}

/// Takes a chunk from the current feed. Leaves the feed if it has ended.
void Collector::takeChunk()
{
    if (!current->waiting.empty()) {
        current->front = std::move(current->waiting.front());
        current->waiting.pop_front();
        roomCame.notify_all();
    } else if (current->ended) {
        current = nullptr;
    } else {
        waitForRows();
    }
}

/// Each section that ends after the rows of the chunk gives the turn to another feed. The chunk stays until its last
/// section has done so.
void Collector::leaveChunk()
{
    ChunkPtr &front = current->front;
    const bool sectionEnds = front->sectionEnds != 0;
    if (!sectionEnds || --front->sectionEnds == 0)
        current->spare = std::move(front);
    if (sectionEnds || collectOrder == CollectOrder::asTheyCome)
        current = nullptr;
}

void Collector::waitForRows()
{
    if (!rowsCame.wait(lock, runCheckMs))
        checkRun();
}

/// Returns null without setting `ended` if it is not known yet whose turn it is.
Collector::Feed *Collector::chooseFeed(bool &ended)
{
    ended = false;
    bool wholeInputEnded = allEnded();
    unsigned taker;
    if (collectOrder == CollectOrder::byOrder && !order->isInTurn()) {
        if (order->nextTaker(taker))
            return feeds[taker].get();
        if (!wholeInputEnded)
            return nullptr;
    }
    // If the inputs take turns, this is the next feed that has not ended. If rows are taken as they come, or follow the
    // last section, it is the next feed that has rows.
    bool needRows = collectOrder == CollectOrder::asTheyCome;
    for (size_t i = 0; i < feeds.size(); ++i) {
        Feed &feed = *feeds[(lastChosen + i) % feeds.size()];
        if (!feed.isEmpty() || !(needRows || feed.ended)) {
            lastChosen = feed.index + 1;
            return &feed;
        }
    }
    ended = wholeInputEnded;
    return nullptr;
}

bool Collector::allEnded() const
{
    for (auto &feed : feeds)
        if (!feed->ended)
            return false;
    return true;
}

} // namespace

IStrandJunction *createCollector(const JunctionOptions &options, unsigned numInputs, CollectOrder collectOrder,
                                 StrandOrder *order)
{
    return new Collector(options, numInputs, collectOrder, order);
}
