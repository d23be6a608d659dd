#pragma once

#include "kzn/kznactivities/factory.h"
#include "kzn/kznkey/indexread.h"

/// Base of the factories of activities that read an index. The parts that the channel has are opened when the query is
/// loaded, unless each request names the file.
class CQuirnKeyedActivityFactory : public CAgentActivityFactory
{
public:
    CQuirnKeyedActivityFactory(const ActivityNode &node, const char *name, const IndexFormat &format)
        : CAgentActivityFactory(node, indexAgentStats, name), format(format)
    {
    }
    const ReadIndex &queryIndex() const { return index; }
    ReadIndex openIndex(const IResolvedFile &file, bool isOpt, unsigned channel) const
    {
        ReadIndex opened;
        opened.open(file, format, getEnableFieldTranslation(), isOpt, channel, queryQueryName());
        return opened;
    }

    const IndexFormat format;

protected:
    void openDataFile(const char *fileName);

private:
    ReadIndex index;
};

/// Base of activities that read the parts of an index, one after another, through `keys`. `keys` is null if the channel
/// does not have the part.
class CQuirnKeyedActivity : public CQuirnAgentActivity
{
public:
    CQuirnKeyedActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet,
                        const CQuirnKeyedActivityFactory &factory)
        : CQuirnAgentActivity(logctx, packet, factory), factory(factory), index(factory.queryIndex())
    {
    }

protected:
    /// Sets the conditions of a new key manager.
    virtual void createSegmentMonitors() = 0;

    void setPartNo(bool fileChanged) override;
    void setVariableFileInfo() override { index = factory.openIndex(*varFileInfo, isOpt, queryHeader().channel); }
    IKeyIndex *queryKey(unsigned part, unsigned file) const; // null if the channel does not have it
    /// Adds the key of this part or, for part 0, the keys of all parts that the channel has.
    void addKeys(IKeyIndexSet &indexes, PartNoType part) const;
    void mergeKeys(IKeyIndexSet &indexes, unsigned stepOffset); // `keys` becomes null if there are no indexes

    /// Writes a block after the rows that says where the next reply continues: its length as u32, whether `rest` is
    /// compressed, `head`, and `rest`. Returns false if the block is too large, so that this reply has to contain
    /// everything.
    bool sendContinuationBlock(IMessagePacker &output, const MemoryBuffer &head, const MemoryBuffer &rest) const;
    /// Returns `rest` from the block that the server has sent back. Call it when everything before `rest` was read. It
    /// may use `room` to decompress `rest`.
    MemoryBuffer &openContinuation(bool isCompressed, MemoryBuffer &room);

    const CQuirnKeyedActivityFactory &factory;
    ReadIndex index;
    Owned<IKeyManager> keys;
    bool createSegmentMonitorsPending = true;
};
