/*
 * Answers requests for records at given positions, in three forms: binary rows, lines of CSV, and
 * elements of XML or JSON. The factories settle the file and the fixed values of the helper when
 * they are built, and createActivity passes these on to an activity for one packet. There,
 * doProcess walks the entries: nextEntry opens the part that an entry names, then doFetch of the
 * derived class seeks, decodes the record and calls the helper's transform. A size of 0 means that
 * the entry gives no row, which is counted but is not an error.
 */
#include "kzn/kzn/errors.h"
#include "kzn/kznactivities/activities.h"
#include "kzn/kznactivities/csvlines.h"
#include "kzn/kznactivities/fetchactivity.h"
#include "platform/formats/csv.h"
#include "platform/formats/markupparse.h"
#include "platform/tree/reader.h"
#include "platform/udp/messagepacker.h"

// Fetches: read the record at the position of each entry in the request. The query makes a row from the record and the
// fields of its own row. An entry consists of the position as u64 and, if the query sends fields, their length as u32
// and their bytes.

namespace {

template <class Helper> class FetchFactoryOf : public FetchActivityFactory
{
public:
    // Makes a helper only to read its settings. The temporary lives until the delegated
    // constructor has returned, and FetchActivityFactory keeps no reference to it.
    explicit FetchFactoryOf(const ActivityNode &node) : FetchFactoryOf(node, Owned<IHVundArg>(node.helperFactory())) {}

protected:
    // The name ends in a blank because toString puts the address of the factory directly behind
    // it.
    FetchFactoryOf(const ActivityNode &node, const Owned<IHVundArg> &helper)
        : FetchActivityFactory(node, "FETCH ", helperAs<Helper>(*helper, node.id, node.kind))
    {
    }
};

// The loop over the entries, shared by the formats. A derived class supplies doFetch, which is
// called only while a part is open; one that decodes text also calls refuseTranslation in its
// onCreate.
template <class Helper> class CQuirnFetchActivityBase : public FetchActivity
{
public:
    using FetchActivity::FetchActivity;

protected:
    IHVundFetchContext &queryFetchContext() const override { return helper; }
    /// Returns the size of the row.
    virtual size32_t doFetch(ARowBuilder &out, uint64_t position, const void *extracted) = 0;
    void refuseTranslation() const // text has no layout that could be translated
    {
        // The translators are null if an optional file was not found. There is then nothing to
        // refuse, and the entries simply give no rows.
        if (file.translators && file.translators->queryTranslator(0))
            throwUnimplemented("Translation of fetched text");
    }

    Helper &helper = static_cast<Helper &>(*basehelper);

private:
    const char *kindName() const override { return "Fetch"; }
    void doProcess(IMessagePacker &output) override
    {
        const uint64_t rowLimit = helper.getRowLimit();
        const bool needsRHS = helper.queryExtractedMeta();
        unsigned accepted = 0, rejected = 0;
        OptimizedRowBuilder rowBuilder = createRowBuilder(output);
        while (nextEntry()) {
            uint64_t position;
            serializedCreate.read(position);
            const void *extracted = nullptr;
            // The fields have to be taken even if the part is missing, because the next entry
            // starts right behind them.
            if (needsRHS) {
                unsigned length;
                serializedCreate.read(length);
                extracted = serializedCreate.take(length);
            }
            const size32_t size = isPartMissing() ? 0 : doFetch(rowBuilder, position, extracted);
            rowBuilder.writeToOutput(size, false);
            if (!size)
                ++rejected;
            else if (++accepted > rowLimit) {
                // The row that exceeds the limit is already written: with a limit of 2, the third
                // accepted row goes out, and then 3 > 2 ends the reply. The statistics have to be
                // noted before limitExceeded, because an aborted request takes none.
                noteStats(accepted, rejected);
                return limitExceeded(false);
            }
        }
        if (!isAborted())
            noteStats(accepted, rejected);
    }
};

// ---- Rows ----------------------------------------------------------------------------------------------------------

class CQuirnFetchActivity final : public CQuirnFetchActivityBase<IHVundFetchArg>
{
public:
    using CQuirnFetchActivityBase::CQuirnFetchActivityBase;

private:
    size32_t doFetch(ARowBuilder &out, uint64_t position, const void *extracted) override
    {
        // The helper gets the position as it was sent, not the place within the part that seek
        // derives from it. `extracted` is null if the query sends no fields.
        return helper.transform(out, readRecord(position), extracted, position);
    }
};

class CQuirnFetchActivityFactory final : public FetchFactoryOf<IHVundFetchArg>
{
public:
    using FetchFactoryOf::FetchFactoryOf;
    IQuirnAgentActivity *createActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet) const override
    {
        return startActivity(new CQuirnFetchActivity(logctx, packet, *this));
    }
};

// ---- Lines of CSV --------------------------------------------------------------------------------------------------

class CQuirnCSVFetchActivity final : public CQuirnFetchActivityBase<IHVundCsvFetchArg>
{
public:
    CQuirnCSVFetchActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet, const FetchActivityFactory &factory,
                           unsigned maxColumns, size32_t maxRowSize)
        : CQuirnFetchActivityBase(logctx, packet, factory), maxColumns(maxColumns), maxRowSize(maxRowSize)
    {
    }
    void onCreate() override
    {
        CQuirnFetchActivityBase::onCreate();
        refuseTranslation();
        // A file that only this request knows takes precedence; otherwise the splitter is set up
        // for the factory's file. This can be done once, because the splitter does not depend on
        // the part.
        initSplitter(splitter, maxColumns, helper.queryCsvParameters(),
                     varFileInfo ? varFileInfo.get() : factory.queryDataFile());
    }

private:
    size32_t doFetch(ARowBuilder &out, uint64_t position, const void *extracted) override
    {
        seek(position);
        splitter.splitLine(stream.get(), maxRowSize);
        // Only the transform runs inside namingRecord, so a value that does not fit its field is
        // reported with its position, while a failure of splitLine passes unchanged.
        return namingRecord(position, [&] {
            return helper.transform(out, splitter.queryLengths(), splitter.queryData(), extracted, position);
        });
    }

    const unsigned maxColumns;
    const size32_t maxRowSize;
    CSVSplitter splitter;
};

class CQuirnCSVFetchActivityFactory final : public FetchFactoryOf<IHVundCsvFetchArg>
{
public:
    // Reads what is the same for every request, so that createActivity can hand it over by value.
    // The helper made here is released at the end of the constructor.
    explicit CQuirnCSVFetchActivityFactory(const ActivityNode &node)
        : FetchFactoryOf(node), maxRowSize(readMaxCsvRowSize(queryFactory.queryWorkUnit()))
    {
        const Owned<IHVundArg> made(getHelper());
        auto &helper = static_cast<IHVundCsvFetchArg &>(*made);
        maxColumns = helper.getMaxColumns();
        REQUIRE_AS(!helper.queryCsvParameters()->queryEBCDIC(), "!csvInfo->queryEBCDIC()");
    }
    IQuirnAgentActivity *createActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet) const override
    {
        return startActivity(new CQuirnCSVFetchActivity(logctx, packet, *this, maxColumns, maxRowSize));
    }

private:
    unsigned maxColumns;
    const size32_t maxRowSize;
};

// ---- XML and JSON --------------------------------------------------------------------------------------------------

class CQuirnXMLFetchActivity final : public CQuirnFetchActivityBase<IHVundXmlFetchArg>, private IXMLSelect
{
public:
    using CQuirnFetchActivityBase::CQuirnFetchActivityBase;
    void onCreate() override
    {
        CQuirnFetchActivityBase::onCreate();
        refuseTranslation();
    }

private:
    // The parser reads from `stream`, which the base replaces for each part, so the base goes
    // first and a new parser follows. For a missing part the former parser stays, but it is not
    // used, because doProcess then skips doFetch.
    void setPartNo(bool fileChanged) override
    {
        CQuirnFetchActivityBase::setPartNo(fileChanged);
        if (isPartMissing())
            return;
        const bool isJson = factory.getKind() == VAKjsonfetch;
        parser.take(isJson ? createJSONParse(stream.get(), "/", *this, ptr_none, true)
                           : createXMLParse(stream.get(), "/", *this, ptr_none, true));
    }
    size32_t doFetch(ARowBuilder &out, uint64_t position, const void *extracted) override
    {
        // The parser is reset after the seek, so that it drops its state from the former record
        // and starts afresh at the new place.
        const offset_t place = seek(position);
        parser->reset();
        if (!findElement())
            throwErrorf(errorFetchedText, "XML parse error at position %lld", (long long)place);
        // The local link keeps the element alive during the transform. The test of `lastMatch` in
        // findElement relies on this move to empty the member, or else the element of the former
        // entry would pass for a new one.
        const Linked<IColumnProvider> element = std::move(lastMatch);
        return namingRecord(position, [&] { return helper.transform(out, element.get(), extracted, position); });
    }
    // Returns whether the parser reported an element through match(). Malformed text counts as no
    // element, so both cases end in the same error in doFetch; exceptions of other types pass
    // through.
    bool findElement()
    {
        try {
            return parser->next() && lastMatch;
        } catch (IPTreeReadException *e) {
            e->Release();
            return false;
        }
    }
    void match(IColumnProvider &entry, offset_t, offset_t) override { lastMatch.set(&entry); }

    Owned<IXMLParse> parser; // for the open part
    Linked<IColumnProvider> lastMatch;
};

class CQuirnXMLFetchActivityFactory final : public FetchFactoryOf<IHVundXmlFetchArg>
{
public:
    using FetchFactoryOf::FetchFactoryOf;
    IQuirnAgentActivity *createActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet) const override
    {
        return startActivity(new CQuirnXMLFetchActivity(logctx, packet, *this));
    }
};

} // namespace

AgentActivityCreator *const createQuirnFetchActivityFactory = createFactory<CQuirnFetchActivityFactory>;
AgentActivityCreator *const createQuirnCSVFetchActivityFactory = createFactory<CQuirnCSVFetchActivityFactory>;
// Serves XML and JSON alike; setPartNo chooses the parser by the kind of the node.
AgentActivityCreator *const createQuirnXMLFetchActivityFactory = createFactory<CQuirnXMLFetchActivityFactory>;
