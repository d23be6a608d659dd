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

/// One thread for each input fills chunks of rows; the reader takes them in the order that is wanted.
///
/// At most `maxWaiting` full chunks of an input wait. Threads start at the first read and end before stop returns.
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
    void reset() override UNCHECKED_LOCKS; // nobody reads meanwhile

private:
    static constexpr unsigned maxWaiting = 2;

    /// Rows of one input. A section ends behind them, or several: those after the first are empty.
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

        ChunkPtr front; // the reader's
        // Under the owner's lock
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
    Mutex lock; // and what the feeds say
    Condition rowsCame, roomCame;
    KeptFailure failure GUARDED_BY(lock);

    Mutex threadLock;   // starts and joins
    ReadingRun reading; // what the threads work for
    bool stopped GUARDED_BY(threadLock) = false;

    // The reader's
    bool started = false;    // the threads were
    bool afterGroup = true;  // a null now would be the end
    Feed *current = nullptr; // whose section or chunk is being read
    unsigned lastChosen = 0; // feed, + 1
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
            chunk->rows.append(row.get());
            (void)row.detach();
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

/// How many sections ended before what was read.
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

/// Waits for room, and leaves an empty chunk.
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

/// Brings the next row of the wanted order to the front of the current feed. False at the end.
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
        if (!current) // nobody can tell yet whose turn it is
            waitForRows();
        else if (!current->front)
            takeChunk();
        else if (current->front->rows.length())
            return true;
        else
            leaveChunk();
    }
}

/// From the current feed, which is left when it has ended.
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

/// Each section that ends behind its rows gives the turn to another feed; the chunk stays until the last one has.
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

/// Null and not ended: nobody can tell yet.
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
    // In turn: the next one that has not ended. As they come, and for rows behind the last section: the next one that
    // has rows.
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
