/*
 * Turns what an activity asks for into request packets, one buffer per channel, and keeps each
 * request in `pending` until the reader has dealt with it. In a run, onStart clears the old state,
 * ask collects entries, sendBuffer makes a packet of them once the next entry no longer fits or
 * flush is called, and append queues it before it goes out. Deferred requests stay in `pending`
 * until checkDelayed releases them for the reader. One thread may write while another reads, so
 * `pendingCrit` guards the queue and `buffersCrit` the channel buffers. An interruption is stored
 * as well as signalled, so that buffers created later see it too.
 */
#include "kzn/kznserver/remoteadaptor.h"
#include "kzn/kznqueue/longrequests.h"

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzncontext/servercontext.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznplan/serveractivity.h"
#include "kzn/kznplan/serverfactory.h"
#include "platform/debugger/debugger.h"
#include "platform/observe/statistics.h"
#include "platform/runtime/allocator.h"
#include "platform/runtime/helperbase.h"

// Creating an adaptor, its run, and sending requests. Reading the replies is in remotereplies.cpp.

CRemoteResultAdaptor::CRemoteResultAdaptor(IQuirnAgentContext *ctx, IQuirnServerErrorHandler &errorHandler,
                                           const RemoteActivityId &remoteId, IOutputMetaData *meta, IHVundArg &helper,
                                           IQuirnServerActivity &activity, bool flowControlled)
    : ctx(ctx), activity(activity), errorHandler(errorHandler), remoteId(remoteId), meta(meta), helper(helper),
      flowControlled(flowControlled), buffers(numChannels + 1)
{
}

CRemoteResultAdaptor::~CRemoteResultAdaptor()
{
    if (mc)
        QOQ->queryReceiveManager()->detachCollator(mc.get());
}

// Setting `startsDeferred` alone holds nothing back yet: onReset copies it into `deferredStart`,
// and onStart calls onReset. That is why the order has to be set before the run starts.
void CRemoteResultAdaptor::setMergeOrder(ISteppingMeta *order)
{
    mergeOrder = order;
    startsDeferred = true;
}

void CRemoteResultAdaptor::onCreate(IHVundArg *newColocalArg, bool forceDeferred)
{
    colocalArg = newColocalArg;
    debugContext = ctx->queryDebugContext();
    if (debugContext && debugContext->queryChannel())
        debugContext = nullptr; // what agents ask of each other is not debugged: the server would not hear of it
    timeActivities = ctx->queryOptions().timeActivities;
    if (forceDeferred || (debugContext && debugContext->getExecuteSequentially()))
        startsDeferred = true;
    // Only rows in disk form need this chain: `rowSource` reads through `bufferStream`, which
    // reads `tempRowBuffer`. All three are members, so they are set up once and serve all runs.
    if (meta.getMetaFlags() & MDFneedserializedisk) {
        rowAllocator.take(activity.createRowAllocator(meta));
        deserializer.take(meta.queryMeta()->createDiskDeserializer(ctx->queryCodeContext(), activity.queryId()));
        bufferStream.take(createBufferSerialStream(tempRowBuffer));
        rowSource.setStream(bufferStream.get());
    }
}

// ---- A run -------------------------------------------------------------------------------------------------------

void CRemoteResultAdaptor::onStart(unsigned newParentExtractSize, const byte *newParentExtract)
{
    if (traceStartStop)
        activity.queryLogCtx().CTXLOG("RRAonstart");
    // Clearing first matters even if the activity was not reset since its last run: the old
    // collator is detached while it still belongs to the old `ruid`, and the sequence numbers
    // begin at 0 again.
    onReset();
    ruid = getNextRuid();
    lastRetryCheck = msTick();
    parentExtractSize = newParentExtractSize;
    // Only the pointer is kept. cacheContext reads the extract when the first channel buffer of
    // the run is created, so the memory has to stay valid until then.
    parentExtract = newParentExtract;
    if (mergeOrder)
        merger.init(*mergeOrder);
}

void CRemoteResultAdaptor::setLimits(uint64_t newRowLimit, uint64_t newKeyedLimit, uint64_t newStopAfter)
{
    if (IProbeManager *probeManager = ctx->queryProbeManager()) {
        if (newRowLimit != noRowLimit)
            probeManager->setNodePropertyInt(&activity, "rowLimit", newRowLimit);
        if (newKeyedLimit != noRowLimit)
            probeManager->setNodePropertyInt(&activity, "keyedLimit", newKeyedLimit);
        if (newStopAfter != noStopAfter)
            probeManager->setNodePropertyInt(&activity, "choosenLimit", newStopAfter);
    }
    LockScope block(pendingCrit);
    // A record that is already queued could be answered under the old limits, so they may change
    // only while the queue is empty.
    REQUIRE(pending.empty());
    rowLimit = newRowLimit;
    keyedLimit = newKeyedLimit;
    stopAfter = newStopAfter;
}

// Without this call, a reader that finds `pending` empty cannot tell the end of the run from a
// writer that is still busy. The flag changes under the lock, so a reader that tests it under the
// same lock cannot miss the signal.
void CRemoteResultAdaptor::senddone()
{
    LockScope block(pendingCrit);
    allSent = true;
    sentsome.notify_one();
}

void CRemoteResultAdaptor::injectResult(Owned<IMessageResult> result)
{
    // The record holds a result instead of a packet, so append does not mark it as delayed. It
    // takes the next number of the same sequence as the requests, which keeps its place among
    // them.
    append(Owned<Record>(new Record(std::move(result), sentSequence++)));
}

void CRemoteResultAdaptor::onStop()
{
    if (traceStartStop)
        activity.queryLogCtx().CTXLOG("RRAonstop");
    LockScope block(pendingCrit);
    if (allSent && pending.empty()) // all was read, and nobody waits
        return;
    // The records are moved to a local list so that the aborts are sent, and the records released,
    // without the lock. It also has to be free before interrupt is called, which takes it again.
    std::list<Owned<Record>> dropped;
    dropped.swap(pending);
    block.leave();
    // Only agents that still owe a reply need an abort. Records that are answered, or that hold an
    // injected result, are just dropped.
    for (const Owned<Record> &record : dropped)
        if (record->isWaiting())
            QOQ->sendAbort(record->packet->queryHeader(), activity.queryLogCtx());
    // Wakes a writer that waits for a slot, and leaves an interruption behind for channel buffers
    // that are created after this.
    interrupt(nullptr);
}

void CRemoteResultAdaptor::onReset()
{
    // The collator exists only if the run created a channel buffer. A run that asked for nothing
    // therefore adds no statistics here. The counters have to be read before `mc` is cleared
    // below.
    if (mc) {
        QOQ->queryReceiveManager()->detachCollator(mc.get());
        const unsigned received = mc->queryBytesReceived();
        activity.noteStatistic(StSizeAgentReply, received);
        activity.noteStatistic(StTimeAgentWait, cyclesToNs(unpackerWaitCycles));
        ctx->addAgentsReplyLen(received, mc->queryDuplicates(), mc->queryResends());
    }
    unpackerWaitCycles = 0;
    mu.clear();
    merger.reset();
    merging = allread = anyInGroup = false;
    processed = 0;
    resendSequence = 0;
    contextCached = false;
    {
        // This lock ends with its block, before `pendingCrit` is taken. Removing the buffers also
        // restarts the packet numbers and the flow control of each channel.
        LockScope block(buffersCrit);
        for (std::unique_ptr<ChannelBuffer> &buffer : buffers)
            buffer.reset();
    }
    LockScope block(pendingCrit);
    pending.clear();
    mc.clear();
    interruption.clear();
    sentSequence = 0;
    allSent = false;
    // Each run begins holding its requests back again if the adaptor is set up that way, since
    // checkDelayed may have turned this off in the last run.
    deferredStart = startsDeferred;
}

void CRemoteResultAdaptor::interrupt(IException *e)
{
    // Holds a reference of its own, because the reason is handed out several times below, each
    // time with a new link.
    Linked<IException> reason(e);
    if (!reason)
        reason.take(createInterruptedSemaphoreException());
    Linked<IMessageCollator> collator;
    {
        LockScope block(pendingCrit);
        // The first reason wins: if a writer fails and the consumer then stops, the stored
        // exception is still the writer's failure.
        if (!interruption)
            interruption = reason;
        // The link keeps the collator alive after the lock is released, so it can be interrupted
        // without holding `pendingCrit`.
        collator.set(mc.get());
        sentsome.notify_one();
    }
    if (collator)
        collator->interrupt(reason.getLink());
    // Taken only after `pendingCrit` is free, because queryChannelBuffer takes the two locks in
    // the opposite order, and nesting them here could deadlock. A buffer that is being created is
    // either found by this loop, or its creator finds `interruption` already set.
    LockScope block(buffersCrit);
    for (const std::unique_ptr<ChannelBuffer> &buffer : buffers)
        if (buffer)
            buffer->flowController.interrupt(reason.getLink());
}

bool CRemoteResultAdaptor::fireException(IException *e)
{
    interrupt(e);
    return true;
}

void CRemoteResultAdaptor::gatherStats(CRuntimeStatisticCollection &merged) const
{
    merged.mergeValue(StTimeTotalExecute, cyclesToNs(totalCycles));
    if (rowAllocator)
        rowAllocator->gatherStats(merged);
}

// ---- The activity's output ---------------------------------------------------------------------------------------

void CRemoteResultAdaptor::start(unsigned newParentExtractSize, const byte *newParentExtract, bool paused)
{
    if (traceStartStop)
        activity.queryLogCtx().CTXLOG("RRAstart");
    activity.start(newParentExtractSize, newParentExtract, paused);
}

void CRemoteResultAdaptor::stop()
{
    if (traceStartStop)
        activity.queryLogCtx().CTXLOG("RRAstop");
    // The interruption comes first, so that a writer waiting for a slot is woken before the
    // activity stops. In reset the order is reversed: the activity finishes with the buffers and
    // records before onReset destroys them.
    onStop();
    activity.stop();
}

void CRemoteResultAdaptor::reset()
{
    if (traceStartStop)
        activity.queryLogCtx().CTXLOG("RRAreset");
    activity.reset();
    onReset();
}

void CRemoteResultAdaptor::resetEOF() { throwInternalError(); }

IOutputMetaData *CRemoteResultAdaptor::queryOutputMeta() const { return helper.queryOutputMeta(); }

QuirnSourceCharacteristics CRemoteResultAdaptor::getSourceCharacteristics() const
{
    return activity.getSourceCharacteristics() | QuirnSourceCharacteristics::hasRowLatency;
}

IStrandJunction *CRemoteResultAdaptor::getOutputStreams(IQuirnAgentContext *context, unsigned idx,
                                                        UnownedArrayOf<IEngineRowStream> &streams,
                                                        const StrandOptions *consumerOptions, bool consumerOrdered,
                                                        IOrderedCallbackCollection *orderedCallbacks)
{
    UnownedArrayOf<IEngineRowStream> unused; // the activity connects its own inputs
    Owned<IStrandJunction> junction(
        activity.getOutputStreams(context, idx, unused, consumerOptions, consumerOrdered, orderedCallbacks));
    // The adaptor offers itself as the one stream, so it could not pass on a junction that joins
    // several strands.
    REQUIRE(!junction);
    streams.append(this);
    return nullptr;
}

// ---- Writing requests --------------------------------------------------------------------------------------------

/// Prepares what all packets of the run contain: how the agent has to log, and the values that the query's code needs
/// there.
void CRemoteResultAdaptor::cacheContext()
{
    const IQuirnContextLogger &logctx = activity.queryLogCtx();
    const QueryOptions &options = ctx->queryOptions();
    unsigned flags = LOGGING_FLAGSPRESENT | LOGGING_TRACELEVELSET;
    auto addFlag = [&](bool isSet, LoggingFlags flag) { flags |= isSet ? flag : 0; };
    addFlag(logctx.isIntercepted(), LOGGING_INTERCEPTED);
    addFlag(options.timeActivities, LOGGING_TIMEACTIVITIES);
    addFlag(logctx.isBlind(), LOGGING_BLIND);
    addFlag(options.checkingHeap, LOGGING_CHECKINGHEAP);
    addFlag(ctx->queryWorkUnit(), LOGGING_WUID);
    addFlag(debugContext, LOGGING_DEBUGGERACTIVE);
    // Starts from empty, because a failure further down leaves `contextCached` false, and the next
    // attempt must not append to half a context.
    cachedContext.clear();
    const IQuirnServerActivityFactory *factory = activity.queryFactory();
    const bool hasChildren = activity.runsChildQueries();
    MemoryBuffer values;
    ctx->serializeValues(values, hasChildren);
    if (hasChildren && values.length())
        activity.serializeConditions(values);
    constexpr unsigned highestLevel = 100;
    // The level is stored plus one, so that levels 0 to 100 become 1 to 101 and the number is
    // never 0. A trace level of 250 is cut to 100 and stored as 101. The same byte tells whether
    // values follow.
    const unsigned level = std::min(logctx.queryTraceLevel(), highestLevel) + 1;
    cachedContext.append(byte(flags)).append(byte(level | (values.length() ? LEVEL_WITHVALUES : 0)));
    if (debugContext) {
        MemoryBuffer identity;
        debugContext->serialize(identity);
        // The activity's address serves as a number that tells it apart from the others in this
        // process. It is sent as 64 bits whatever the pointer size.
        identity.append(uint64_t(reinterpret_cast<uintptr_t>(&activity)));
        // The length is written as 16 bits. A longer identity would be cut to a wrong length, and
        // all that follows it would be misread.
        REQUIRE(identity.length() <= UINT16_MAX);
        cachedContext.append(uint16_t(identity.length())).append(identity.length(), identity.toByteArray());
    }
    StringBuffer prefix;
    cachedContext.append(logctx.getLogPrefix(prefix).text());
    // The length and the bytes are left out together if there are no values. This has to agree
    // with the LEVEL_WITHVALUES bit above, which is the sign for the reader of the packet.
    if (values.length())
        cachedContext.append(values.length()).append(values.length(), values.toByteArray());

    writeExtract(cachedContext, factory ? factory->queryExtractFormat() : nullptr, *ctx, activity.queryId(),
                 parentExtractSize, parentExtract);
    activity.serializeCreateStartContext(cachedContext);
    serializeFamily(cachedContext);
    contextCached = true;
}

void CRemoteResultAdaptor::serializeFamily(MemoryBuffer &out) const
{
    activity.serializeExtra(out);
    if (const IResolvedFile *file = activity.queryVarFileInfo())
        serializeFile(out, file);
}

void CRemoteResultAdaptor::serializeFile(MemoryBuffer &out, const IResolvedFile *file)
{
    (file ? file->queryTimeStamp() : CDateTime()).serialize(out);
    // Without a file, a default time and the checksum 0 are written, so that the layout stays the
    // same and the data after it is still found.
    out.append(file ? file->queryCheckSum() : 0u);
}

CRemoteResultAdaptor::ChannelBuffer &CRemoteResultAdaptor::queryChannelBuffer(unsigned channel)
{
    // Reading without the lock is fine on the thread that writes requests, since during a run only
    // that thread puts buffers in. The index is the channel number itself, which starts at 1,
    // hence the extra element in the vector.
    if (buffers[channel])
        return *buffers[channel];
    if (!contextCached)
        cacheContext();
    auto made = std::make_unique<ChannelBuffer>(channel, perChannelFlowLimit);
    LockScope block(buffersCrit);
    {
        LockScope pendingBlock(pendingCrit);
        // The first channel buffer of a run also creates the collator, so it exists before any
        // request is sent and no reply can come too early for it.
        if (!mc)
            mc.take(QOQ->queryReceiveManager()->createMessageCollator(&ctx->queryRowManager(), ruid));
        // The run may have been interrupted before this buffer or the collator existed. Without
        // passing the reason on, a writer could wait for a slot that never becomes free.
        if (interruption) {
            mc->interrupt(interruption.getLink());
            made->flowController.interrupt(interruption.getLink());
        }
    }
    buffers[channel] = std::move(made);
    return *buffers[channel];
}

/// Writes everything that comes before the entries. The header is filled in when the packet is sent.
void CRemoteResultAdaptor::beginPacket(ChannelBuffer &buffer, size32_t size)
{
    const uint64_t head = sizeof(QuirnPacketHeader) + uint64_t(cachedContext.length());
    // The first packets are smaller, so that an agent can begin soon. But each packet takes as much processor time as
    // ten lookups.
    constexpr unsigned first = 4, most = 8;
    const bool mayGrow = localAgent || !FragmentLoss::areLost();
    // With `first` 4 and `most` 8, packet 0 of a channel may have 4 times `mtu_size`, packet 1 has
    // 5, and packets from number 4 on have 8. While losses are noted and the agent is not local,
    // it is just one.
    const uint64_t usual = uint64_t(mtu_size) * (mayGrow ? std::min(buffer.overflowSequence + first, most) : 1);
    // An entry larger than the usual size still gets a packet that holds it, together with the
    // header and the context.
    const uint64_t capacity = std::max<uint64_t>(usual, head + std::max<uint64_t>(size, minPayloadSize));
    REQUIRE(capacity <= INT32_MAX);
    buffer.capacity = unsigned(capacity);
    buffer.buffer.ensureCapacity(buffer.capacity);
    // Reserves the space that sendBuffer overwrites with the header, whose sequence number is
    // taken only then.
    buffer.buffer.setLength(sizeof(QuirnPacketHeader));
    buffer.buffer.append(cachedContext.length(), cachedContext.toByteArray());
}

void CRemoteResultAdaptor::ask(unsigned partNo, unsigned fileNo, std::initializer_list<SentBytes> given)
{
    // Parts are dealt out to the channels in turn. With 10 channels, part 1 goes to channel 1,
    // part 10 to channel 10, and part 11 to channel 1 again.
    if (partNo)
        return writeEntry(queryChannelBuffer((partNo - 1) % numChannels + 1), partNo, fileNo, given);
    for (unsigned channel = 1; channel <= numChannels; ++channel)
        writeEntry(queryChannelBuffer(channel), partNo, fileNo, given);
}

void CRemoteResultAdaptor::writeEntry(ChannelBuffer &buffer, unsigned partNo, unsigned fileNo,
                                      std::initializer_list<SentBytes> given)
{
    // Counts the two 16-bit numbers before the data. An entry with 12 given bytes needs 16. The
    // sum has 64 bits, so it cannot wrap before it is checked.
    uint64_t needed = 2 * sizeof(uint16_t);
    for (const SentBytes &bytes : given)
        needed += bytes.size;
    REQUIRE(needed <= INT32_MAX && partNo <= UINT16_MAX && fileNo <= UINT16_MAX);
    // A merged read sends one request to each channel, because the channel's agent has to return the rows of all parts
    // in order.
    if (buffer.buffer.length() && !mergeOrder && buffer.buffer.length() + needed > buffer.capacity)
        sendBuffer(buffer);
    // Tested again, because sendBuffer may just have used up the buffer. The code relies on it
    // being empty after createQuirnPacket; otherwise the entry would be added behind a packet that
    // was already sent.
    if (!buffer.buffer.length())
        beginPacket(buffer, size32_t(needed));
    buffer.buffer.append(uint16_t(partNo)).append(uint16_t(fileNo));
    for (const SentBytes &bytes : given)
        buffer.buffer.append(bytes.size, bytes.data);
}

void CRemoteResultAdaptor::flush()
{
    // Sends the packets that are not full. For a merged read, these are all its requests, as
    // writeEntry sends none of them by itself.
    for (const std::unique_ptr<ChannelBuffer> &buffer : buffers)
        if (buffer && buffer->buffer.length())
            sendBuffer(*buffer);
}

// ---- Sending -----------------------------------------------------------------------------------------------------

void CRemoteResultAdaptor::sendBuffer(ChannelBuffer &buffer)
{
    QuirnPacketHeader header(remoteId, ruid, buffer.channel, buffer.overflowSequence);
    // After 0x7fff the number continues at 1, not 0. So 0 stands only for the first packet of a
    // channel in a run, which setPriority depends on.
    buffer.overflowSequence = buffer.overflowSequence == 0x7fff ? 1 : buffer.overflowSequence + 1;
    buffer.buffer.writeAt(0, header);
    activity.noteStatistic(StNumAgentRequests, 1);
    activity.noteStatistic(StSizeAgentRequests, buffer.buffer.length());
    Owned<IQuirnQueryPacket> packet(createQuirnPacket(buffer.buffer));
    const bool hasSlot = flowControlled && takeSlot(buffer, packet->queryHeader());
    send(std::move(packet), hasSlot);
}

/// Returns false if the packet has to be sent without a slot.
bool CRemoteResultAdaptor::takeSlot(ChannelBuffer &buffer, const QuirnPacketHeader &header)
{
    // Tries to get a slot without blocking, so the usual case does not count as waiting for
    // agents.
    if (buffer.flowController.wait(0))
        return true;
    if (!mayWait)
        return false;
    AgentWaitScope waiting(*ctx);
    // Wakes every second to log the delay and to call checkAbort, which throws if the run has to
    // end. Otherwise a channel that stays full would hold the thread for good.
    while (!buffer.flowController.wait(1000)) {
        activity.queryLogCtx().CTXLOG("Channel %u blocked by flow control: %s", buffer.channel,
                                      header.toString().text());
        checkAbort();
    }
    return true;
}

void CRemoteResultAdaptor::setPriority(QuirnPacketHeader &header) const
{
    const QueryOptions &options = ctx->queryOptions();
    auto usePriority = [&](int priority) {
        header.activityId = (header.activityId & ~QUIRN_PRIORITY_MASK) | getPriorityMask(priority);
    };
    // Applies a priority that was lowered earlier in the query, so later packets follow it as
    // well.
    if (options.priority > options.dynPriority)
        usePriority(options.dynPriority);
    // Only a query whose own and current priority are both low is shifted. The change is stored in
    // the query's options, so it affects the requests of its other activities too, not just this
    // packet.
    if (dynPriorityAdjustCycles && options.priority == LowPriority && options.dynPriority == LowPriority &&
        ctx->queryElapsedCycles() > dynPriorityAdjustCycles) {
        options.dynPriority = -1;
        usePriority(-1);
        activity.queryLogCtx().CTXLOG(
            "WARNING: %u msec dynamic adjustment threshold reached, shifting query to BG queue",
            unsigned(cyclesToNs(dynPriorityAdjustCycles) / 1000000));
    }
    // Read from the header only now, since the steps above may have changed its priority bits.
    const uint32_t priority = header.activityId & QUIRN_PRIORITY_MASK;
    const bool isUrgent = priority == QUIRN_HIGH_PRIORITY || priority == QUIRN_SLA_PRIORITY;
    // Only the first packet of each channel gets this flag, and none does if the activity has a
    // colocal parent.
    if (!colocalArg && isUrgent && !header.overflowSequence)
        header.retries |= QUIRN_FASTLANE;
}

void CRemoteResultAdaptor::send(Owned<IQuirnQueryPacket> packet, bool hasSlot)
{
    QuirnPacketHeader &header = packet->queryHeader();
    setPriority(header);
    // Set the address before the packet is in `pending`: a thread that stops the run reads it there.
    // This node serves its own channels without the network. Other requests go to one of the nodes that serve the
    // channel, and askCopies turns to the others. Debugged requests go to all nodes in turn.
    if (debugContext || !header.keepHere()) {
        QOQ->address(header);
        if (!debugContext && acknowledgeAllRequests)
            header.keepFirst();
    }
    // The record gets a link of its own, and `packet` keeps another. Once the record is in the
    // queue, the reader may remove it at any time, but the packet is still needed for sending.
    Owned<Record> record(new Record(Linked<IQuirnQueryPacket>(packet.get()), sentSequence++));
    record->hasSlot = hasSlot;
    // The record is queued before the packet goes out, so that even a very quick reply finds its
    // request.
    if (append(std::move(record)))
        QOQ->sendPacket(packet.get(), activity.queryLogCtx());
}

/// Returns true if the record's packet has to be sent now.
bool CRemoteResultAdaptor::append(Owned<Record> record)
{
    record->lastSign = msTick();
    LockScope block(pendingCrit);
    // Copied under the lock, because the reader may clear `deferredStart` right afterwards. Either
    // this record is marked as delayed and checkDelayed sends it, or the caller does, but not
    // both.
    const bool isDelayed = deferredStart;
    record->delayed = isDelayed && record->packet;
    pending.push_back(std::move(record));
    sentsome.notify_one();
    return !isDelayed;
}

void CRemoteResultAdaptor::send(const Packets &packets) const
{
    for (const Linked<IQuirnQueryPacket> &packet : packets)
        QOQ->sendPacket(packet.get(), activity.queryLogCtx());
}

/// Holds a request back no longer. If a position is sought, the agents begin there.
void CRemoteResultAdaptor::release(Record &record, const RemoteSeek *seek, Packets &toSend)
{
    if (seek && !seek->isPlain()) {
        MemoryBuffer info;
        activity.serializeSkipInfo(info, seek->seekLen, seek->rawSeek, seek->numFields, seek->seek, seek->stepExtra);
        // The packet with the position replaces the one in the record, so a later repeat of the
        // request also begins there.
        record.packet.take(record.packet->insertSkipData(info.length(), info.toByteArray()));
    }
    record.delayed = false;
    // The time spent held back must not count as silence of the agent, so the clock starts again
    // here.
    record.lastSign = msTick();
    toSend.emplace_back(record.packet.get());
}

/// Sends what was held back, because somebody reads now. A debugger that follows one request at a time gets only the
/// next one.
void CRemoteResultAdaptor::checkDelayed(const RemoteSeek *seek)
{
    if (!deferredStart) // only the reader changes it
        return;
    const bool isSequential = debugContext && debugContext->getExecuteSequentially();
    if (!isSequential && seek && doTrace(traceSmartStepping, traceMax))
        activity.queryLogCtx().CTXLOG("About to send deferred start from nextRowGE, setting requireExact to %d",
                                      !seek->stepExtra.returnMismatches());
    Packets toSend;
    {
        LockScope block(pendingCrit);
        // One request at a time: while an earlier one still waits for its reply, nothing more is
        // released.
        if (isSequential && std::any_of(pending.begin(), pending.end(), [](auto &each) { return each->isWaiting(); }))
            return;
        // Normally cleared for the rest of the run, so the writer sends later requests itself.
        // With three requests held back, all three go out now. A sequential debugger gets the
        // first, and the flag stays set for the other two.
        deferredStart = isSequential;
        for (const Owned<Record> &record : pending)
            if (record->delayed && (!isSequential || toSend.empty()))
                release(*record, seek, toSend);
    }
    // Sent after the lock is released, so that neither the writer nor a thread that stops the run
    // has to wait for the network.
    send(toSend);
}
