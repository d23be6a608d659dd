#include "kzn/kznserver/recordpuller.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kznserver/groups.h"
#include "platform/core/caught.h"
#include "platform/observe/log.h"
#include "platform/rowmem/row.h"

// ---- Threads -----------------------------------------------------------------------------------------------------

void RestartableThread::start(const char *namePrefix, bool inheritThreadContext)
{
    StringBuffer fullName(namePrefix);
    fullName.append(name);
    REQUIRE(!thread);
    reading.begin();
    thread.take(new MyThread(fullName.text(), this));
    thread->start(inheritThreadContext);
}

void RestartableThread::join()
{
    if (Owned<MyThread> ending = std::move(thread))
        ending->join();
}

// ---- Starting and ending -----------------------------------------------------------------------------------------

void reportCurrent(IRecordPullerCallback &receiver) { receiver.fireException(Owned<IException>(takeCaught()).get()); }

/// Call this in a catch block. The input is not read again: its next rows would hide that some are missing.
void RecordPullerThread::fail()
{
    eof = true;
    reportCurrent(*helper);
}

void RecordPullerThread::connectInputStreams(IQuirnAgentContext *ctx, bool consumerOrdered)
{
    inputStream = connectSingleStream(ctx, input, sourceIdx, junction, consumerOrdered);
}

void RecordPullerThread::startInput(unsigned parentExtractSize, const byte *parentExtract, bool paused)
{
    reading.begin();
    RunScope scope(&reading); // whatever starts here works only for this reader
    input->start(parentExtractSize, parentExtract, paused);
    startJunction(junction.get());
}

void RecordPullerThread::begin()
{
    eof = eog = isWithinGroup = isThreaded = false;
    numPulled = enoughUntil = 0;
    allowed.store(0, std::memory_order_relaxed); // no thread is running
    ahead = {};
}

void RecordPullerThread::start(unsigned parentExtractSize, const byte *parentExtract, bool paused, unsigned preload,
                               bool noThread, const IQuirnAgentContext *ctx)
{
    begin();
    startInput(parentExtractSize, parentExtract, paused);
    try {
        if (!noThread) {
            startThread(ctx);
        } else if (preload && !paused) {
            if (groupAtOnce)
                pullGroups(preload);
            else
                pullRecords(preload);
            if (eof)
                done();
        }
    } catch (...) {
        fail();
    }
}

void RecordPullerThread::startThread(const IQuirnAgentContext *ctx)
{
    StringBuffer prefix("[");
    if (ctx)
        ctx->getLogPrefix(prefix);
    allowed.store(numPulled, std::memory_order_relaxed); // no thread is running
    isThreaded = true;
    RestartableThread::start(prefix.append("] ").text(), true);
}

int RecordPullerThread::run()
{
    try {
        for (pullAllowed(); !eof; pullAllowed())
            allowed.wait(numPulled);
    } catch (...) {
        fail();
    }
    return 0;
}

void RecordPullerThread::endThread()
{
    if (traceStartStop)
        DBGLOG("RecordPullerThread::stop");
    eof = true;
    giveUp();
    if (!isThreaded)
        return;
    allowed = ~uint64_t(0);
    allowed.notify_one();
    join();
}

void RecordPullerThread::stop()
{
    endThread();
    if (inputStream)
        inputStream->stop();
}

void RecordPullerThread::reset()
{
    if (input)
        input->reset();
    resetJunction(junction.get());
}

// ---- Pulling -----------------------------------------------------------------------------------------------------

/// Notes the end of a group. It is also the end of the input if the input has no groups, or if no row came since the
/// last end.
void RecordPullerThread::noteEnd()
{
    if (!eog)
        helper->processEOG();
    if (eog || !hasGroups(*input))
        eof = true;
    eog = true;
}

void RecordPullerThread::expect(uint64_t taken, uint64_t more)
{
    constexpr uint64_t mostAtOnce = 500; // so that the consumer soon gets its next row
    more = std::max<uint64_t>(more, 1);
    if (!isThreaded)
        more = std::min(more, mostAtOnce);
    enoughUntil = taken + more / 2;
    if (eof || taken + more <= allowed)
        return;
    allowed = taken + more;
    if (isThreaded)
        return allowed.notify_one();
    try {
        pullAllowed();
    } catch (...) {
        fail();
    }
}

void RecordPullerThread::pullAllowed()
{
    while (!eof && numPulled < allowed) {
        const auto most = unsigned(std::min<uint64_t>(allowed - numPulled, allRows));
        if (groupAtOnce)
            pullPart(most);
        else
            pullRecords(most, isThreaded ? 1 : most); // the thread passes each row on as soon as it is available
    }
    if (eof)
        done();
    else
        helper->processPause();
}

void RecordPullerThread::pullRecords(unsigned items) { pullRecords(items, items); }

void RecordPullerThread::pullRecords(unsigned items, unsigned atOnce)
{
    BatchReader rows(*inputStream);
    for (; items && !eof; --items)
        if (const void *row = rows.nextRow(std::min(items, atOnce), items)) {
            eog = false;
            ++numPulled;
            helper->processRow(row);
        } else {
            noteEnd();
        }
}

namespace {

/// Releases its rows unless they were taken from it.
struct GatheredGroup
{
    ~GatheredGroup() { quirnmem::releaseRows(rows.length(), rows.begin()); }
    void append(const void *taken)
    {
        quirnmem::OwnedRow kept(taken);
        rows.append(taken);
        (void)kept.detach();
    }
    ConstPointerArray rows;
};

} // namespace

void RecordPullerThread::pullGroups(unsigned preload)
{
    while ((preload || isWithinGroup) && !eof) {
        const uint64_t before = numPulled;
        pullPart(allRows);
        preload -= unsigned(std::min<uint64_t>(preload, numPulled - before));
    }
}

/// Reads up to `most` rows of one group.
void RecordPullerThread::pullPart(unsigned most)
{
    constexpr unsigned largestPart = 100;
    most = std::min(most, largestPart);
    GatheredGroup part;
    bool anyMore = true;
    while (anyMore && part.rows.length() < most) {
        const void *row = eof ? nullptr : inputStream->nextRow();
        anyMore = row;
        if (row)
            part.append(row);
    }
    const unsigned size = part.rows.length();
    if (eof || !(size || isWithinGroup)) {
        eof = true;
        return;
    }
    isWithinGroup = anyMore;
    numPulled += size;
    ConstPointerArray taken;
    taken.swap(part.rows);
    helper->processGroup(taken, !anyMore);
}
