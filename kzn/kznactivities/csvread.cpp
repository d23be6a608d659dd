#include "kzn/kznactivities/activities.h"
#include "kzn/kznactivities/diskactivity.h"
#include "platform/formats/csv.h"
#include "platform/observe/timing.h"
#include "platform/tree/tree.h"
#include "platform/workunit/workunit.h"

namespace {

class CQuirnCsvReadActivity final : public CQuirnDiskReadBaseActivity
{
public:
    CQuirnCsvReadActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet,
                          const CQuirnDiskBaseActivityFactory &factory, size32_t maxRowSize)
        : CQuirnDiskReadBaseActivity(logctx, packet, factory, asText), maxRowSize(maxRowSize)
    {
    }

private:
    const char *kindName() const override { return "CsvRead"; }

    void doProcess(IMessagePacker &output) override
    {
        TIME_SECTION("CQuirnDiskReadBaseActivity::process");
        CallbackScope callback(helper, *reader);
        setLimits(csvHelper);
        initSplitter();
        skipHeader();
        OptimizedRowBuilder rowBuilder = createRowBuilder(output);
        while (const size32_t lineLength = nextLine()) {
            const size32_t size = csvHelper.transform(rowBuilder, splitter.queryLengths(), splitter.queryData());
            const size32_t written = rowBuilder.writeToOutput(size, false);
            stream->skip(lineLength);
            if (!noteRow(written))
                return;
            if (isFull())
                return sendContinuation(output);
        }
    }

    void initSplitter()
    {
        const IResolvedFile *file = varFileInfo ? varFileInfo.get() : factory.queryDataFile();
        const IPropertyTree *properties = file ? file->queryProperties() : nullptr;
        auto property = [&](const char *name) { return properties ? properties->queryAttribute(name) : nullptr; };
        splitter.init(csvHelper.getMaxColumns(), csvHelper.queryCsvParameters(), property("@csvQuote"),
                      property("@csvSeparate"), property("@csvTerminate"), property("@csvEscape"));
    }
    /// The file begins on the first channel.
    void skipHeader()
    {
        if (resent || queryHeader().channel != 1)
            return;
        for (unsigned left = csvHelper.queryCsvParameters()->getHeaderLines(); left; --left)
            stream->skip(nextLine());
    }
    size32_t nextLine() { return isAborted() ? 0 : splitter.splitLine(stream, maxRowSize); }

    IHVundCsvReadArg &csvHelper = static_cast<IHVundCsvReadArg &>(helper);
    const size32_t maxRowSize;
    CSVSplitter splitter;
};

size32_t readMaxRowSize(const IConstWorkUnit *workunit)
{
    constexpr int64_t defaultMb = 10, mostMb = 4095;
    const int64_t mb = workunit ? workunit->getOptionInt64("maxCsvRowSizeMb", defaultMb) : defaultMb;
    return size32_t(std::clamp<int64_t>(mb, 1, mostMb) << 20);
}

class CQuirnCsvReadActivityFactory final : public CQuirnDiskBaseActivityFactory
{
public:
    explicit CQuirnCsvReadActivityFactory(const ActivityNode &node)
        : CQuirnDiskBaseActivityFactory(node), maxRowSize(readMaxRowSize(queryFactory.queryWorkUnit()))
    {
    }
    IQuirnAgentActivity *createActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet) const override
    {
        return startActivity(new CQuirnCsvReadActivity(logctx, packet, *this, maxRowSize));
    }

private:
    const size32_t maxRowSize;
};

} // namespace

IAgentActivityFactory *createQuirnCsvReadActivityFactory(const ActivityNode &node)
{
    return new CQuirnCsvReadActivityFactory(node);
}
