#pragma once

#include "kzn/kznactivities/codecontext.h"
#include "kzn/kznactivities/rowoutput.h"
#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznplan/agentactivity.h"
#include "kzn/kznplan/partno.h"
#include "kzn/kznqueue/agentlogger.h"
#include "kzn/kznqueue/packet.h"
#include "platform/rowmem/row.h"

#include <atomic>
#include <memory>

class CAgentActivityFactory;
class IActivityGraph;
class KeptConditions;
class RowAggregator;

/// Base of the agents' activities. Each activity serves one packet: its factory creates it and calls onCreate, and a
/// worker calls process.
///
/// The packet's context section contains, in this order: the length of the parent extract as u32, and the extract; what
/// the helper has written on the server for its onCreate and onStart; the family's own data; and, if only the run knows
/// the file, its time stamp and checksum.
///
/// If a reply would become too long, it ends with a block that says where to continue. The server sends this block back
/// in its next packet. Another activity serves that packet, possibly on another agent: see `resent`.
class CQuirnAgentActivity : public CInterfaceOf<IQuirnAgentActivity>
{
public:
    /// The logger and the factory are borrowed. They have to outlive the activity.
    CQuirnAgentActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet, const CAgentActivityFactory &factory);
    ~CQuirnAgentActivity() override;
    void beforeDispose() override;

    /// Throws if anything is wrong with the packet or its files. If you override it, call the base's function first.
    virtual void onCreate();

    IMessagePacker *process() final;
    bool check() override;
    void abort() override;
    IQuirnQueryPacket *queryPacket() const override { return packet.get(); }
    StringBuffer &toString(StringBuffer &out) const override;
    unsigned queryId() const override;
    IIndexReadActivityInfo *queryIndexReadActivity() override;

    bool isAborted() const { return aborted.load(std::memory_order_relaxed); }
    /// Tells the server that there are too many rows, instead of sending the result, and aborts the activity.
    void limitExceeded(bool keyed);
    /// Ends the activity when it has nothing more to read. In contrast to an abort, this raises no error.
    void endEarly() { aborted = true; }
    /// Creates a builder for the rows of the reply, which are built one at a time.
    OptimizedRowBuilder createRowBuilder(IMessagePacker &output)
    {
        return {rowAllocator.get(), meta, output, serializer.get()};
    }
    const CachedOutputMetaData &queryOutputMeta() const { return meta; }

protected:
    /// Writes the rows. It has to check isAborted now and then, and may return if that is set: the reply is then
    /// dropped.
    virtual void doProcess(IMessagePacker &output) = 0;
    virtual const char *kindName() const = 0;      // used by toString
    virtual byte checkAnswer() const { return 0; } // the byte that `check` sends
    virtual bool needsRowAllocator() const;        // override it if the allocator is needed without the serializer, too
    virtual void deserializeExtra(MemoryBuffer &) {} // reads the family's own data
    /// Returns the conditions that the server has found for a helper that runs child queries to find them, or null if
    /// there are none.
    std::unique_ptr<KeptConditions> readConditions(const RtlRecord &record) const;
    // For families that read files
    virtual void setPartNo(bool fileChanged);     // called when lastPartNo has changed
    virtual RtlText queryDynamicFileName() const; // called if variableFileName is set
    virtual void setVariableFileInfo();           // called when varFileInfo is known

    void checkPartChanged(PartNoType part)
    {
        if (part == lastPartNo)
            return;
        const bool fileChanged = part.fileNo != lastPartNo.fileNo;
        lastPartNo = part;
        setPartNo(fileChanged);
    }
    void writeRow(IMessagePacker &output, const void *row) const { ::writeRow(serializer.get(), output, meta, row); }
    void writeGroups(IMessagePacker &output, RowAggregator &groups) const; // writes nothing more after an abort
    /// Writes rows whose sum is `count`. `limit` is the highest limit that the server compares the sum with.
    void writeCount(IMessagePacker &output, uint64_t count, uint64_t limit) const;
    const QuirnPacketHeader &queryHeader() const { return packet->queryHeader(); }

    AgentContextLogger &logctx;
    const Linked<IQuirnQueryPacket> packet;
    const CAgentActivityFactory &basefactory;
    const Owned<IHVundArg> basehelper;
    AgentCodeContext codeContext;           // used by the helper
    Owned<IQuirnAgentContext> queryContext; // set by onCreate, like everything that follows
    IArrayOf<IActivityGraph> childGraphs;
    quirnmem::OwnedRow parentRow;            // the extract, if it is a row with datasets
    MemoryBuffer serializedCreate;           // the context section, not copied
    MemoryBuffer resentInfo;                 // says where the previous reply ended; after its length, not copied
    const CachedOutputMetaData meta;         // format of the rows that are sent
    Owned<IOutputRowSerializer> serializer;  // null if rows are sent as they are in memory
    Owned<IEngineRowAllocator> rowAllocator; // null unless needed
    Owned<const IResolvedFile> varFileInfo;  // set if variableFileName is set
    PartNoType lastPartNo{0xFFFF, 0xFFFF};
    bool resent = false;         // continues where another reply has ended
    const bool isOpt;            // if set, a missing file has no rows
    const bool variableFileName; // whether only the run knows the file

private:
    void startHelper();
    const byte *readExtract();
    void findVariableFile();

    std::atomic<bool> aborted{false};
    bool isProcessed = false; // whether a worker runs it, and not another activity
};
