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
    fullName.append(name.get());
    LockScope block(crit);
    REQUIRE(!thread);
    reading.begin();
    thread.take(new MyThread(fullName.text(), this));
    thread->start(inheritThreadContext);
}

void RestartableThread::join()
{
    Owned<MyThread> ending;
    {
        LockScope block(crit);
        ending = std::move(thread);
    }
    if (ending)
        ending->join();
}

// ---- Starting and ending -----------------------------------------------------------------------------------------

void reportCurrent(IRecordPullerCallback &receiver) { receiver.fireException(Owned<IException>(takeCaught()).get()); }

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

void RecordPullerThread::start(unsigned parentExtractSize, const byte *parentExtract, bool paused, unsigned preload,
                               bool noThread, const IQuirnAgentContext *ctx)
{
    eof = false;
    eog = false;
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
        reportCurrent(*helper);
    }
}

void RecordPullerThread::startShort(unsigned parentExtractSize, const byte *parentExtract, unsigned items,
                                    const IQuirnAgentContext *ctx)
{
    eof = false;
    eog = false;
    startInput(parentExtractSize, parentExtract, false);
    try {
        pullRecords(items);
        if (eof)
            done();
        else
            startThread(ctx);
    } catch (...) {
        reportCurrent(*helper);
    }
}

void RecordPullerThread::startThread(const IQuirnAgentContext *ctx)
{
    StringBuffer prefix("[");
    if (ctx)
        ctx->getLogPrefix(prefix);
    RestartableThread::start(prefix.append("] ").text(), true);
}

int RecordPullerThread::run()
{
    try {
        if (groupAtOnce)
            pullGroups(NotFound);
        else
            pullRecords(NotFound);
        done();
    } catch (...) {
        reportCurrent(*helper);
    }
    return 0;
}

void RecordPullerThread::endThread()
{
    if (traceStartStop)
        DBGLOG("RecordPullerThread::stop");
    eof = true;
    giveUp();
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

void RecordPullerThread::pullRecords(unsigned preload)
{
    BatchReader rows(*inputStream);
    while (preload && !eof) {
        // Without a limit, each row is wanted as soon as it is available.
        if (const void *row = rows.nextRow(preload == NotFound ? 1 : preload)) {
            eog = false;
            helper->processRow(row);
        } else {
            noteEnd();
        }
        if (preload != NotFound)
            --preload;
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
    constexpr unsigned largestPart = 100;
    bool isWithinGroup = false;
    while ((preload || isWithinGroup) && !eof) {
        GatheredGroup part;
        bool anyMore = true;
        while (anyMore && part.rows.length() < largestPart) {
            const void *row = eof ? nullptr : inputStream->nextRow();
            anyMore = row;
            if (row)
                part.append(row);
        }
        unsigned size = part.rows.length();
        if (eof || !(size || isWithinGroup)) {
            eof = true;
            return;
        }
        isWithinGroup = anyMore;
        ConstPointerArray taken;
        taken.swap(part.rows);
        helper->processGroup(taken, !anyMore);
        if (preload != NotFound)
            preload -= std::min(preload, size);
    }
}
