#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznactivities/activities.h"
#include "kzn/kznactivities/indexactivity.h"
#include "kzn/kznplan/indexreadinfo.h"
#include "platform/streams/stepping.h"
#include "platform/udp/messagepacker.h"

namespace {

/// The values that the server looks for, in the order of the rows. It sends them with the request:
///
///     u16 number of fields in a value, u16 length of a value, u16 SSEF... flags, a byte that says whether rows after
///     the last value are not needed, u32 number of values, the values
///
/// The server wants the rows that have one of these values, and all rows after the last value.
class SeekValues
{
public:
    explicit SeekValues(const IQuirnQueryPacket &packet)
    {
        const unsigned size = packet.getSmartStepInfoLength();
        if (!size)
            return;
        MemoryBuffer in;
        in.wrap(size, packet.querySmartStepInfoData());
        uint16_t numFields;
        in.read(numFields).read(length).read(flags).read(isEndBehindLast).read(left);
        REQUIRE_AS(left != 0, "numSeeks");
        REQUIRE(length);
        current = static_cast<const byte *>(in.take(uint64_t(left) * length));
    }
    const byte *query() const { return current; } // null after the last value
    unsigned count() const { return left; }
    void advance() { current = --left ? current + length : nullptr; }

    uint16_t length = 0;
    uint16_t flags = SSEFreadAhead;
    bool isEndBehindLast = false;

private:
    unsigned left = 0;
    const byte *current = nullptr;
};

class CQuirnIndexReadActivity final : public CQuirnIndexActivity, public IIndexReadActivityInfo
{
public:
    using Helper = IHVundIndexReadArg;
    CQuirnIndexReadActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet,
                            const CQuirnIndexActivityFactory &factory, unsigned steppingOffset)
        : CQuirnIndexActivity(logctx, packet, factory, steppingOffset), seeks(*packet)
    {
        REQUIRE(steppingOffset || !seeks.query());
        if (doTrace(traceSmartStepping, traceDetailed))
            logctx.CTXLOG("%u seek rows provided. mismatch(%d) readahead(%d) onlyfirst(%d)", seeks.count(),
                          has(SSEFreturnMismatches), has(SSEFreadAhead), has(SSEFonlyReturnFirstSeekMatch));
        if (tracesRows)
            for (unsigned i = 0; i < seeks.count(); ++i)
                logctx.CTXLOG("Seek row %u: %s", i + 1, hex(seeks.query() + size_t(i) * seeks.length).c_str());
    }

    // For a keyed join that reads the same index
    IIndexReadActivityInfo *queryIndexReadActivity() override { return this; }
    IKeyArray *getKeySet() const override { return index.keySet.getLink(); }
    const IResolvedFile *getVarFileInfo() const override { return varFileInfo.getLink(); }
    ITranslatorSet *getTranslators() const override { return index.translators.getLink(); }
    void mergeSegmentMonitors(IIndexReadContext *irc) const override { choose(*irc); }
    IQuirnServerActivity *queryActivity() override { throwInternalError(); }
    const RemoteActivityId &queryRemoteId() const override { throwInternalError(); }

private:
    enum class Next
    {
        row,
        part,
        nothing // the reply is complete
    };

    const char *kindName() const override { return "IndexRead"; }
    void doProcess(IMessagePacker &output) override
    {
        keyedLimit = keyedLimitOf(readHelper);
        rowLimit = readHelper.getRowLimit();
        stopAfter = readHelper.getChooseNLimit();
        processedBefore = processed;
        const bool isSought = steppingOffset && (seeks.query() || resent);
        if (!checkKeyedLimit(keyedLimit, !isSought && keyedLimit < std::min(rowLimit, stopAfter)))
            return;
        if (isSought)
            keyedLimit = NoLimit64;
        // The agent reads ahead, and its reader may seek from now on, so the server counts the rows that it uses.
        if (steppingOffset)
            rowLimit = NoLimit64;
        OptimizedRowBuilder rowBuilder = createRowBuilder(output);
        forEachPart([&] {
            skipTo = seeks.query();
            Next next = Next::row;
            while (next == Next::row && nextRow())
                next = readRow(rowBuilder, output);
            return next != Next::nothing;
        });
        if (isAborted())
            return;
        if (tracesRows) {
            traceResultSet("result set");
            if (steppingOffset)
                logctx.CTXLOG("Indexread return: steppingOffset %u, steppingRow %p, stepExtra.returnMismatches() %d",
                              steppingOffset, static_cast<const void *>(seeks.query()), has(SSEFreturnMismatches));
        }
        noteStats();
    }

    bool nextRow()
    {
        const byte *place = std::exchange(skipTo, nullptr);
        if (!place)
            return nextMatch();
        if (isAborted() || !keys->skipTo(steppingOffset, seeks.length, place))
            return false;
        ++keyprocessed;
        return true;
    }

    Next readRow(OptimizedRowBuilder &rowBuilder, IMessagePacker &output)
    {
        if (keyprocessed > keyedLimit) {
            failLimit(true);
            return Next::nothing;
        }
        const byte *row = keys->queryRow();
        if (const Next next = passSeeks(row); next != Next::row || skipTo)
            return next;
        size32_t size = readHelper.canMatch(row) ? readHelper.transform(rowBuilder, row) : 0;
        if (!size)
            return rejectRow(row, rowBuilder, output);
        callback.finishedRow();
        if (tracesRows)
            logctx.CTXLOG("Returning seek row %s", hex(row + steppingOffset).c_str());
        totalSizeSent += rowBuilder.writeToOutput(size, true);
        lastRowCompleteMatch = true;
        if (isLastRow(rowLimit, stopAfter))
            return Next::nothing;
        const bool isBehindSeeks = steppingOffset && !seeks.query();
        const Next next = seeks.query() && has(SSEFonlyReturnFirstSeekMatch) ? leaveSeek() : Next::row;
        if (next != Next::row)
            return next;
        return endChunk(totalSizeSent > chunkSize || (isBehindSeeks && !has(SSEFreadAhead)), output);
    }

    /// Compares the row with the values that are sought. If it sets skipTo, the row is between two values, and the
    /// server does not want it.
    Next passSeeks(const byte *row)
    {
        while (const byte *place = seeks.query()) {
            const int diff = memcmp(row + steppingOffset, place, seeks.length);
            if (diff == 0)
                break;
            if (diff < 0) {
                skipTo = place;
                ++skipped;
                break;
            }
            seeks.advance();
            if (!seeks.query() && seeks.isEndBehindLast)
                return Next::part;
        }
        return Next::row;
    }
    /// Moves on to the next value, because no other row with the current value is wanted.
    Next leaveSeek()
    {
        behindSeek.assign(seeks.query(), seeks.query() + seeks.length);
        seeks.advance();
        skipTo = seeks.query();
        if (skipTo)
            return Next::row;
        size_t last = behindSeek.size();
        while (last && ++behindSeek[last - 1] == 0)
            --last;
        skipTo = behindSeek.data();
        return seeks.isEndBehindLast || !last ? Next::part : Next::row;
    }

    Next rejectRow(const byte *row, OptimizedRowBuilder &rowBuilder, IMessagePacker &output)
    {
        rowBuilder.writeToOutput(0, false);
        size32_t size = 0;
        if (steppingOffset && !seeks.query() && has(SSEFreturnMismatches) && !continuationFailed)
            size = readHelper.unfilteredTransform(rowBuilder, row);
        callback.finishedRow();
        if (!size) {
            ++skipped;
            return endChunk(totalSizeSent > chunkSize, output);
        }
        // The row only tells the server how far this agent has read. The reply has to end after it, because otherwise
        // the row would be taken for a match.
        lastRowCompleteMatch = false;
        const Next next = endChunk(true, output);
        if (next == Next::nothing)
            rowBuilder.writeToOutput(size, true);
        else
            ++skipped;
        return next;
    }

    Next endChunk(bool isWanted, IMessagePacker &output)
    {
        if (!isWanted || continuationFailed || skipTo) // after a skip, the next reply would not know about it
            return Next::row;
        if (doTrace(traceSmartStepping, traceDetailed))
            traceResultSet("partial result set");
        if (sendContinuation(output))
            return Next::nothing;
        if (logctx.queryTraceLevel())
            logctx.CTXLOG("Indexread unable to return partial result set");
        continuationFailed = true;
        return Next::row;
    }
    bool has(unsigned flag) const { return (seeks.flags & flag) != 0; }

    void traceResultSet(const char *kind) const
    {
        if (keys)
            keys->noteCounts();
        auto count = [&](StatisticKind statistic) { return (unsigned long long)logctx.queryStats().get(statistic); };
        logctx.CTXLOG("Indexread returning %s %u rows from %llu seeks, %llu scans, %llu skips", kind,
                      processed - processedBefore, count(StNumIndexSeeks), count(StNumIndexScans),
                      count(StNumIndexSkips));
    }
    /// Formats the fields by which the read seeks.
    std::string hex(const byte *place) const
    {
        constexpr unsigned lengthWithoutSeeks = 6;
        StringBuffer text;
        for (unsigned i = 0, num = seeks.length ? seeks.length : lengthWithoutSeeks; i < num; ++i)
            text.appendFormat("%02x ", place[i]);
        return text.text();
    }

    Helper &readHelper = static_cast<Helper &>(indexHelper);
    SeekValues seeks;
    const byte *skipTo = nullptr; // where to look for the next row; null to take the next match
    std::vector<byte> behindSeek;
    uint64_t keyedLimit = NoLimit64, rowLimit = NoLimit64, stopAfter = NoChooseLimit;
    const unsigned chunkSize = indexReadChunkSize;
    uint64_t totalSizeSent = 0;
    unsigned processedBefore = 0; // number of rows in earlier replies
    const bool tracesRows = doTrace(traceSmartStepping, traceMax);
    bool continuationFailed = false;
};

class CQuirnIndexReadActivityFactory final : public CQuirnIndexActivityFactory
{
public:
    explicit CQuirnIndexReadActivityFactory(const ActivityNode &node)
        : CQuirnIndexReadActivityFactory(node, Owned<IHVundArg>(node.helperFactory()))
    {
    }
    IQuirnAgentActivity *createActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet) const override
    {
        return startActivity(new CQuirnIndexReadActivity(logctx, packet, *this, steppingOffset));
    }

private:
    CQuirnIndexReadActivityFactory(const ActivityNode &node, const Owned<IHVundArg> &helper)
        : CQuirnIndexActivityFactory(node, "INDEXREAD ", helperAs<IHVundIndexReadArg>(*helper, node.id, node.kind))
    {
        ISteppingMeta *stepping = helperAs<IHVundIndexReadArg>(*helper, id, kind).queryRawSteppingMeta();
        if (stepping && stepping->countFields())
            steppingOffset = stepping->queryFields()[0].offset;
    }

    unsigned steppingOffset = 0;
};

} // namespace

AgentActivityCreator *const createQuirnIndexReadActivityFactory = createFactory<CQuirnIndexReadActivityFactory>;
