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

/// Base of the agents' activities. Each serves one packet: its factory makes it and calls onCreate, a worker calls
/// process.
///
/// The packet's context section holds the parent extract behind its u32 length, what the helper wrote on the server for
/// its onCreate and its onStart, the family's own data, and for a file that only the run knows its time stamp and
/// checksum.
///
/// A reply that has grown too long ends with a block that says where to go on. The server sends that back in its next
/// packet, which another activity serves, maybe on another agent: see `resent`.
class CQuirnAgentActivity : public CInterfaceOf<IQuirnAgentActivity>
{
public:
    /// The logger and the factory are borrowed and outlive the activity.
    CQuirnAgentActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet, const CAgentActivityFactory &factory);
    ~CQuirnAgentActivity() override;
    void beforeDispose() override;

    /// Everything that may be wrong with the packet or its files fails here. Whoever overrides it calls this first.
    virtual void onCreate();

    IMessagePacker *process() final;
    bool check() override;
    void abort() override;
    IQuirnQueryPacket *queryPacket() const override { return packet.get(); }
    StringBuffer &toString(StringBuffer &out) const override;
    unsigned queryId() const override;
    IIndexReadActivityInfo *queryIndexReadActivity() override;

    bool isAborted() const { return aborted.load(std::memory_order_relaxed); }
    /// Answers the server that there are too many rows, in place of the result, and aborts the activity.
    void limitExceeded(bool keyed);
    /// The activity has nothing more to read. Unlike an abort it raises no error.
    void endEarly() { aborted = true; }
    /// For the rows of the reply, one at a time.
    OptimizedRowBuilder createRowBuilder(IMessagePacker &output)
    {
        return {rowAllocator.get(), meta, output, serializer.get()};
    }
    const CachedOutputMetaData &queryOutputMeta() const { return meta; }

protected:
    /// Writes the rows. It looks at isAborted now and then, and may leave when that is set: the reply is dropped then.
    virtual void doProcess(IMessagePacker &output) = 0;
    virtual const char *kindName() const = 0;        // for toString
    virtual byte checkAnswer() const { return 0; }   // what `check` sends
    virtual bool needsRowAllocator() const;          // when not only those that need the serializer
    virtual void deserializeExtra(MemoryBuffer &) {} // the family's own data
    /// The conditions of a helper that runs child queries for them, as the server has found them. Null: there are none.
    std::unique_ptr<KeptConditions> readConditions(const RtlRecord &record) const;
    // Of families that read files
    virtual void setPartNo(bool fileChanged);     // for lastPartNo
    virtual RtlText queryDynamicFileName() const; // with variableFileName
    virtual void setVariableFileInfo();           // varFileInfo is known

    void checkPartChanged(PartNoType part)
    {
        if (part == lastPartNo)
            return;
        const bool fileChanged = part.fileNo != lastPartNo.fileNo;
        lastPartNo = part;
        setPartNo(fileChanged);
    }
    void writeRow(IMessagePacker &output, const void *row) const { ::writeRow(serializer.get(), output, meta, row); }
    void writeGroups(IMessagePacker &output, RowAggregator &groups) const; // unless aborted
    /// In rows that add up to it. `limit`: the highest one that the server compares it with.
    void writeCount(IMessagePacker &output, uint64_t count, uint64_t limit) const;
    const QuirnPacketHeader &queryHeader() const { return packet->queryHeader(); }

    AgentContextLogger &logctx;
    const Linked<IQuirnQueryPacket> packet;
    const CAgentActivityFactory &basefactory;
    const Owned<IHVundArg> basehelper;
    AgentCodeContext codeContext;           // the helper's
    Owned<IQuirnAgentContext> queryContext; // since onCreate, like all that follows
    IArrayOf<IActivityGraph> childGraphs;
    quirnmem::OwnedRow parentRow;            // the extract, if that is a row with datasets
    MemoryBuffer serializedCreate;           // the context section, in place
    MemoryBuffer resentInfo;                 // where the reply before ended, behind its length; in place
    const CachedOutputMetaData meta;         // of the rows that are sent
    Owned<IOutputRowSerializer> serializer;  // null: rows are sent as their bytes
    Owned<IEngineRowAllocator> rowAllocator; // null unless needed
    Owned<const IResolvedFile> varFileInfo;  // with variableFileName
    PartNoType lastPartNo{0xFFFF, 0xFFFF};
    bool resent = false;         // goes on where another reply ended
    const bool isOpt;            // a missing file has no rows
    const bool variableFileName; // only the run knows it

private:
    void startHelper();
    const byte *readExtract();
    void findVariableFile();

    std::atomic<bool> aborted{false};
    bool isProcessed = false; // by a worker, and not a part of another activity
};
