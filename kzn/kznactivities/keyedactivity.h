#pragma once

#include "kzn/kznactivities/factory.h"
#include "kzn/kznkey/indexread.h"

/// Of the activities that read an index. What their channel has of it is known since the query was loaded, unless each
/// request names the file.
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
    void openDataFile(const char *fileName, const ActivityNode &node);

private:
    ReadIndex index;
};

/// Reads the parts of an index, one after another, through `keys`, which is null where the channel has nothing of a
/// part.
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
    IKeyIndex *queryKey(unsigned part, unsigned file) const; // null: the channel does not have it
    /// The key of that part, or those of all parts that the channel has.
    void addKeys(IKeyIndexSet &indexes, PartNoType part) const;
    void mergeKeys(IKeyIndexSet &indexes, unsigned stepOffset); // no indexes: keys becomes null

    /// Says behind the rows where the next reply goes on: the block's u32 length, whether `rest` is compressed, `head`,
    /// `rest`. False: it is too large, and this reply has to hold all.
    bool sendContinuationBlock(IMessagePacker &output, const MemoryBuffer &head, const MemoryBuffer &rest) const;
    /// Of the block that the server sent back, read up to `rest`: that, for which `room` may be used.
    MemoryBuffer &openContinuation(bool isCompressed, MemoryBuffer &room);

    const CQuirnKeyedActivityFactory &factory;
    ReadIndex index;
    Owned<IKeyManager> keys;
    bool createSegmentMonitorsPending = true;
};
