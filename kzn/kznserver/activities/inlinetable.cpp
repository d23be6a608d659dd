#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/batches.h"
#include "kzn/kznserver/pieces.h"
#include "kzn/kznserver/strands.h"
#include "platform/runtime/activities/result.h"
#include "platform/runtime/rowbuilder.h"

// Returns the rows of a table. The query builds each row from its number.

namespace {

/// Makes the rows of one strand. With n strands and sections of s rows, strand k makes the sections that begin at the
/// rows k*s, (k+n)*s, (k+2n)*s and so on. If the order of rows matters, a marker follows each section except the
/// strand's last one, so that the sections can be put in order again. A single strand has only one section.
class InlineTableProcessor : public ReturnsBatches<StrandProcessor>
{
public:
    InlineTableProcessor(CQuirnServerStrandedActivity &parent, IHVundInlineTableArg &helper,
                         const BorrowedOutputMetaData &meta, unsigned whichStrand, uint64_t sectionSize, bool isOrdered)
        : ReturnsBatches(parent, nullptr, true), helper(helper), meta(meta), whichStrand(whichStrand),
          sectionSize(sectionSize), isOrdered(isOrdered)
    {
    }

    void start() override
    {
        StrandProcessor::start();
        maxRows = wrapped([&] { return helper.getRowCount(); });
        numStrands = parent.numStrands();
        if (numStrands == 1) {
            curRow = 0;
            sectionMaxRows = maxRows;
        } else
            startSection(whichStrand * sectionSize);
    }

protected:
    /// Rows that the reader does not keep need no row memory.
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        if (numStrands > 1 || !wanted.allowsWritten(meta.getMetaFlags()))
            return ReturnsBatches::nextBatch(batch, wanted);
        ActivityTimer timer(activityStats, timeActivities);
        const auto write = [this](ARowBuilder &out) { return helper.buildRow(out, curRow++); };
        do {
            if (curRow == maxRows)
                return batch.addEnd();
            if (wrapped([&] { return batch.make(nullptr, meta, write); }))
                ++processed;
            else
                checkStep();
        } while (batch.isEmpty() || (batch.countRows() < wanted.most && !batch.isFull()));
    }
    const void *makeNext() override
    {
        for (;;) {
            while (curRow < sectionMaxRows) {
                RtlDynamicRowBuilder builder(rowAllocator.get());
                if (size32_t size = wrapped([&] { return helper.buildRow(builder, curRow++); })) {
                    ++processed;
                    return builder.finish(size);
                }
                checkStep();
            }
            if (curRow == maxRows)
                return nullptr;
            startSection(curRow + sectionSize * (numStrands - 1));
            if (isOrdered)
                return queryEndOfSectionMarker();
        }
    }

private:
    void startSection(uint64_t from)
    {
        curRow = std::min(from, maxRows);
        sectionMaxRows = std::min(curRow + sectionSize, maxRows);
    }

    IHVundInlineTableArg &helper;
    const BorrowedOutputMetaData &meta; // owned by the activity
    const unsigned whichStrand;
    unsigned numStrands = 1;
    const uint64_t sectionSize;
    const bool isOrdered;
    uint64_t curRow = 0;
    uint64_t sectionMaxRows = 0;
    uint64_t maxRows = 0;
};

class CQuirnServerStrandedInlineTableActivity : public SourceActivity<CQuirnServerStrandedActivity>
{
public:
    using SourceActivity::SourceActivity;

    StrandProcessor *createStrandSourceProcessor(bool inputOrdered) override
    {
        return new InlineTableProcessor(*this, helperOf<IHVundInlineTableArg>(), meta, strands.ordinality(),
                                        strandOptions.blockSize, inputOrdered);
    }
};

class CQuirnServerInlineTableActivityFactory : public SourceFactory<>
{
public:
    explicit CQuirnServerInlineTableActivityFactory(const ActivityNode &node)
        : SourceFactory(node), strandOptions(node.tree)
    {
        optStableInput = false;
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new CQuirnServerStrandedInlineTableActivity(ctx, this, probeManager, strandOptions);
    }

protected:
    const char *kindName() const override { return "InlineTable"; }

private:
    const StrandOptions strandOptions;
};

} // namespace

ServerActivityCreator *const createQuirnServerInlineTableActivityFactory =
    createFactory<CQuirnServerInlineTableActivityFactory>;
