#include "kzn/kzn/errors.h"
#include "kzn/kznplan/silenthelper.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/groups.h"
#include "kzn/kznserver/strands.h"
#include "platform/formats/textparse.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/result.h"
#include "platform/runtime/rowbuilder.h"

// PARSE: returns a row for each match in a text of each input row.

namespace {

class ParseProcessor : public StrandProcessor, public IMatchedAction
{
public:
    ParseProcessor(CQuirnServerStrandedActivity &parent, IEngineRowStream *inputStream, IHVundParseArg &helper,
                   INlpParser *takenParser)
        : StrandProcessor(parent, inputStream, false), helper(helper), parser(takenParser),
          rowIter(*parser->queryResultIter())
    {
    }
    ~ParseProcessor() override { freeText(); }

    void start() override
    {
        StrandProcessor::start();
        groups.start();
    }
    void reset() override
    {
        StrandProcessor::reset();
        parser->reset();
        freeText();
        in.clear();
    }
    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        while (!rowIter.isValid()) {
            in = groups.next(*inputStream);
            if (!in)
                return nullptr;
            freeText();
            helper.getSearchText(searchTextLength, searchText, in.get());
            parser->performMatch(*this, in.get(), searchTextLength, searchText);
            rowIter.first();
        }
        const void *row = rowIter.getRow();
        rowIter.next();
        groups.keep();
        ++processed;
        return row;
    }

    unsigned onMatch(ARowBuilder &out, const void *row, IMatchedResults *results, IMatchWalker *walker) override
    {
        return wrapped([&] { return helper.transform(out, row, results, walker); });
    }

private:
    void freeText()
    {
        if (searchText && helper.mustFreeSearchText()) // the activity may never have started
            rtlFree(searchText);
        searchText = nullptr;
    }

    IHVundParseArg &helper;
    const Owned<INlpParser> parser;
    INlpResultIterator &rowIter; // owned by the parser
    KeptGroups groups;
    quirnmem::OwnedRow in;
    char *searchText = nullptr; // text of `in`
    size32_t searchTextLength = 0;
};

class CQuirnServerStrandedParseActivity : public CQuirnServerStrandedActivity
{
public:
    CQuirnServerStrandedParseActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                      IProbeManager *probeManager, const StrandOptions &options,
                                      INlpParseAlgorithm &algorithm)
        : CQuirnServerStrandedActivity(ctx, factory, probeManager, options), algorithm(algorithm)
    {
    }

    StrandProcessor *createStrandProcessor(IEngineRowStream *instream) override
    {
        const EarlyUse use(*basehelper);
        auto &helper = helperOf<IHVundParseArg>();
        return new ParseProcessor(
            *this, instream, helper,
            algorithm.createParser(queryCodeContext(), activityId, helper.queryParseHelper(), &helper));
    }

private:
    INlpParseAlgorithm &algorithm; // owned by the factory
};

class CQuirnServerParseActivityFactory : public CQuirnServerActivityFactory
{
public:
    explicit CQuirnServerParseActivityFactory(const ActivityNode &node)
        : CQuirnServerActivityFactory(node), strandOptions(node.tree), helper(&getHelper()),
          algorithm(createVundParser(node.resources, &helperAs<IHVundParseArg>(*helper, id, kind)))
    {
        optStableInput = false;
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new CQuirnServerStrandedParseActivity(ctx, this, probeManager, strandOptions, *algorithm);
    }

private:
    const StrandOptions strandOptions;
    const Owned<IHVundArg> helper; // the algorithm uses it
    const Owned<INlpParseAlgorithm> algorithm;
};

} // namespace

ServerActivityCreator *const createQuirnServerParseActivityFactory = createFactory<CQuirnServerParseActivityFactory>;
