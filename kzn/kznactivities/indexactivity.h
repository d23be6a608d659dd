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

/// Base of the activities that read an index. A request lists the parts that it wants: they stand behind the helper's
/// data, 4 bytes each.
///
/// Where a reply ends before the last part does, the next one goes on by the block behind its rows: whether the rest is
/// compressed; whether the last row was a match; u32 parts read, rows sent and keys read; the part; the key manager's
/// cursor.
class CQuirnIndexActivity : public CQuirnKeyedActivity
{
public:
    /// `steppingOffset`: of the first field in a key row by which the rows are ordered over all parts; 0: part by part.
    CQuirnIndexActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet,
                        const CQuirnIndexActivityFactory &factory, unsigned steppingOffset = 0);
    void onCreate() override;

protected:
    void createSegmentMonitors() override;
    RtlText queryDynamicFileName() const override { return RtlText(indexHelper.getFileName()); }

    /// Calls readPart() for each part that the channel has, with keys in front of the next row, until it says false.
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

    /// False: a limit that is to be checked beforehand is exceeded, and the server knows. `alsoWhenLarge`: also to fail
    /// early, as no other limit can end the read before this one.
    bool checkKeyedLimit(uint64_t keyedLimit, bool alsoWhenLarge);
    /// Answers the server that a limit is exceeded. The activity has nothing more to do.
    void failLimit(bool keyed);
    /// For each row that was written: whether the reply ends there. The one that a limit no longer allows is the
    /// server's to refuse, as it may need only those before.
    bool isLastRow(uint64_t rowLimit, uint64_t stopAfter) { return ++processed > rowLimit || processed == stopAfter; }
    /// Says where the next reply goes on. False: this one has to hold all.
    bool sendContinuation(IMessagePacker &output);
    /// Of this reply, at its end.
    void noteStats();

    void choose(IIndexReadContext &out) const // what the helper wants of the keys
    {
        sentConditions ? sentConditions->handTo(out) : indexHelper.createSegmentMonitors(&out);
    }

    IHVundIndexReadBaseArg &indexHelper;
    const unsigned steppingOffset;
    CIndexTransformCallback callback;
    unsigned processed = 0, keyprocessed = 0; // rows sent and keys read, earlier replies included
    unsigned skipped = 0;                     // keys of this reply that gave no row
    bool lastRowCompleteMatch = true;

private:
    void readContinuationInfo();
    PartNoType partAt(unsigned i) const;
    void selectPart(unsigned input);
    bool openPart();

    std::unique_ptr<KeptConditions> sentConditions;
    const byte *inputData = nullptr; // in the packet
    unsigned inputCount = 0;         // one when all parts are read together
    unsigned numParts = 0;
    unsigned inputsDone = 0;
    unsigned keyprocessedBefore = 0; // by earlier replies
};

/// The whole factory of a kind whose activity needs nothing but its factory.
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
