#include "kzn/kznactivities/activities.h"
#include "kzn/kznactivities/csvlines.h"
#include "kzn/kznactivities/diskactivity.h"
#include "platform/formats/csv.h"
#include "platform/formats/filecheck.h"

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
        CallbackScope callback(helper, *reader);
        setLimits(csvHelper);
        initSplitter(splitter, csvHelper.getMaxColumns(), csvHelper.queryCsvParameters(),
                     varFileInfo ? varFileInfo.get() : factory.queryDataFile());
        check.begin(queryCsvFields(csvHelper), false);
        skipHeader();
        OptimizedRowBuilder rowBuilder = createRowBuilder(output);
        while (const size32_t lineLength = nextLine()) {
            const size32_t size = namingLine(stream->tell(), [&] {
                return csvHelper.transform(rowBuilder, splitter.queryLengths(), splitter.queryData());
            });
            const size32_t written = rowBuilder.writeToOutput(size, false);
            stream->skip(lineLength);
            if (!noteRow(written))
                return;
            if (isFull())
                return sendContinuation(output);
        }
    }

    /// Skips the header of the file. The first channel has the start of the file, unless its first part is empty.
    void skipHeader()
    {
        if (resent || queryHeader().channel != 1 || stream->eos() || stream->makeFilePosition(stream->tell()) != 0)
            return;
        for (unsigned left = csvHelper.queryCsvParameters()->getHeaderLines(); left; --left) {
            const size32_t length = nextLine(left);
            if (!length)
                return;
            stream->skip(length);
        }
    }
    size32_t nextLine(unsigned headings = 0)
    {
        return isAborted() ? 0 : namingLine(stream->tell(), [&] {
            const size32_t length = splitter.splitLine(stream, maxRowSize);
            if (length)
                check.checkLine(splitter, headings);
            return length;
        });
    }

    IHVundCsvReadArg &csvHelper = static_cast<IHVundCsvReadArg &>(helper);
    const size32_t maxRowSize;
    CSVSplitter splitter;
    CsvCheck check;
};

class CQuirnCsvReadActivityFactory final : public CQuirnDiskBaseActivityFactory
{
public:
    explicit CQuirnCsvReadActivityFactory(const ActivityNode &node)
        : CQuirnDiskBaseActivityFactory(node), maxRowSize(readMaxCsvRowSize(queryFactory.queryWorkUnit()))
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

AgentActivityCreator *const createQuirnCsvReadActivityFactory = createFactory<CQuirnCsvReadActivityFactory>;
