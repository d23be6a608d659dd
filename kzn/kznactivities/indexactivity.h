#pragma once

#include "kzn/kznactivities/keyedactivity.h"
#include "kzn/kznkey/keptconditions.h"
#include "platform/runtime/activities/index.h"

#include <memory>

class CQuirnIndexActivityFactory : public CQuirnKeyedActivityFactory
{
public:
    CQuirnIndexActivityFactory(const ActivityNode &node, const char *name, IHVundIndexReadBaseArg &helper);
};

/// Base of the activities that read an index. A request lists the parts that it wants after the helper's data, with 4
/// bytes for each part.
///
/// If a reply ends before the last part does, the next reply continues with the block that follows the rows. The block
/// contains: whether the rest is compressed; whether the last row was a match; the numbers of parts read, rows sent and
/// keys read, each as u32; the part; and the cursor of the key manager.
class CQuirnIndexActivity : public CQuirnKeyedActivity
{
public:
    /// `steppingOffset` is the offset of the first key field by which the rows of all parts are ordered together. If it
    /// is 0, the parts are read one after another.
    CQuirnIndexActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet,
                        const CQuirnIndexActivityFactory &factory, unsigned steppingOffset = 0);
    void onCreate() override;

protected:
    void createSegmentMonitors() override;
    RtlText queryDynamicFileName() const override { return RtlText(indexHelper.getFileName()); }

    /// Calls readPart() for each part that the channel has, until it returns false. `keys` is then before the part's
    /// first row.
    template <class ReadPart> void forEachPart(ReadPart readPart)
    {
        for (; inputsDone < inputCount && !isAborted(); ++inputsDone) {
            if (!openPart())
                continue;
            TransformCallbackAssociation association(callback, keys.get(), &logctx);
            if (!readPart())
                return;
        }
    }
    bool nextMatch()
    {
        if (isAborted() || !keys->nextMatch())
            return false;
        ++keyprocessed;
        return true;
    }

    /// Returns false if a limit that has to be checked in advance is exceeded; the server has then been told. Set
    /// `alsoWhenLarge` to check large limits in advance, too, so that the read fails early. Use it only if no other
    /// limit can end the read first.
    bool checkKeyedLimit(uint64_t keyedLimit, bool alsoWhenLarge);
    /// Tells the server that a limit is exceeded. The activity has nothing more to do.
    void failLimit(bool keyed);
    /// Call this for each row that was written. Returns whether the reply ends there. The row that exceeds a limit is
    /// sent, because the server decides whether to fail: it may need only the rows before it.
    bool isLastRow(uint64_t rowLimit, uint64_t stopAfter) { return ++processed > rowLimit || processed == stopAfter; }
    /// Writes where the next reply continues. Returns false if this is not possible, so that this reply has to contain
    /// everything.
    bool sendContinuation(IMessagePacker &output);
    /// Adds the statistics of this reply. Call it at the end.
    void noteStats();

    void choose(IIndexReadContext &out) const // sets the helper's conditions on the keys
    {
        sentConditions ? sentConditions->handTo(out) : indexHelper.createSegmentMonitors(&out);
    }

    IHVundIndexReadBaseArg &indexHelper;
    const unsigned steppingOffset;
    CIndexTransformCallback callback;
    unsigned processed = 0, keyprocessed = 0; // numbers of rows sent and keys read, including earlier replies
    unsigned skipped = 0;                     // number of keys in this reply that gave no row
    bool lastRowCompleteMatch = true;

private:
    void readContinuationInfo();
    PartNoType partAt(unsigned i) const;
    void selectPart(unsigned input);
    bool openPart();

    std::unique_ptr<KeptConditions> sentConditions;
    const byte *inputData = nullptr; // points into the packet
    unsigned inputCount = 0;         // 1 if all parts are read together
    unsigned numParts = 0;
    unsigned inputsDone = 0;
    unsigned keyprocessedBefore = 0; // number of keys read for earlier replies
};

/// The complete factory of a kind whose activity needs only its factory.
template <class Activity> class SimpleIndexFactory final : public CQuirnIndexActivityFactory
{
public:
    SimpleIndexFactory(const ActivityNode &node, const char *name)
        : SimpleIndexFactory(node, name, Owned<IHVundArg>(node.helperFactory()))
    {
    }
    IQuirnAgentActivity *createActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet) const override
    {
        return startActivity(new Activity(logctx, packet, *this));
    }

private:
    SimpleIndexFactory(const ActivityNode &node, const char *name, const Owned<IHVundArg> &helper)
        : CQuirnIndexActivityFactory(node, name, helperAs<typename Activity::Helper>(*helper, node.id, node.kind))
    {
    }
};
