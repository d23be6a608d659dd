/*
 * Reads flat, CSV, XML and JSON files for a query, either in this process or through agents. A
 * factory opens a file with a fixed name once, if it can be read here; a name known only at run
 * time is resolved when an activity starts. doStart sets the limits and then opens the file or
 * asks the agents. Rows read here are injected into the same adaptor that receives the agents'
 * rows, so makeNext has a single source. The kinds that return rows differ mainly in makeRow,
 * which skips what the transform rejects and reports the end of the file.
 */
#include "kzn/kznserver/activities/diskread.h"

#include "kzn/kznkey/keptconditions.h"

#include "kzn/kzn/process.h"
#include "kzn/kzn/signals.h"
#include "kzn/kznactivities/csvlines.h"
#include "kzn/kznfile/markupparts.h"
#include "kzn/kznfile/textplace.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/batches.h"
#include "platform/debugger/debugger.h"
#include "platform/formats/csv.h"
#include "platform/formats/filecheck.h"
#include "platform/runtime/basics.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/workunit/workunit.h"

// DISK READ and its kinds: rows, CSV, XML, JSON and normalized rows. Counts and aggregates are in diskaggregate.cpp.

// ---- The file ----------------------------------------------------------------------------------------------------

void LocalFileReader::open(const IResolvedFile &file, IHVundDiskReadBaseArg &helper, const DiskReadFactory &factory,
                           bool preload)
{
    // The translators come first because the manager is opened with the layout they have for the
    // file.
    translators.take(file.getTranslators(int(helper.getProjectedFormatCrc()), helper.queryProjectedDiskRecordSize(),
                                         int(helper.getDiskFormatCrc()), helper.queryDiskRecordSize(),
                                         factory.getEnableFieldTranslation(), factory.expectedFileMode(),
                                         factory.queryQueryFactory().queryQueryName()));
    manager.take(file.getIndexManager(helper.getFlags() & VDRoptional, factory.channel(),
                                      translators->queryActualLayout(0), preload));
}

/// Returns the greatest length of a CSV line.
static size32_t findMaxCsvRowSize(IConstWorkUnit *workunit)
{
    // Megabytes are clamped so that the size fits in 32 bits: 2047 gives 2146435072 bytes, just
    // below 2^31. The default of 10 gives 10485760.
    const int64_t megabytes = workunit ? workunit->getOptionInt64("maxCsvRowSizeMb", 10) : 10;
    return size32_t(std::clamp<int64_t>(megabytes, 1, 2047) << 20);
}

// Settles once what all activities of this factory share. The `local` attribute counts only if the
// query factory has a channel other than 0.
DiskReadFactory::DiskReadFactory(const ActivityNode &node)
    : SourceFactory(node, diskStatistics), remoteId(node.remoteId),
      isLocal(node.tree.readBool("att[@name='local']/@value") && node.queryFactory.queryChannel()),
      maxCsvRowSize(findMaxCsvRowSize(node.queryFactory.queryWorkUnit()))
{
    const Owned<IHVundArg> helperInstance(helperFactory());
    auto &helper = helperAs<IHVundDiskReadBaseArg>(*helperInstance, id, kind);
    constexpr unsigned nameFlags = VDXvarfilename | VDXdynamicfilename;
    constexpr unsigned limitFlags = VDRkeyedlimitskips | VDRkeyedlimitcreates | VDRlimitskips | VDRlimitcreates;
    const unsigned flags = askFixedFlags<&IHVundDiskReadBaseArg::getFlags>(nameFlags | limitFlags | VDRoptional);
    // If the name may change between runs, nothing is opened here. `datafile` and `localFile` stay
    // empty, and doStart and openLocal do the work for each run.
    isNamedAtRunTime = areFilesDynamic() || flags & nameFlags;
    maySkip = flags & limitFlags;
    if (isNamedAtRunTime)
        return;
    datafile = findFile(RtlText(helper.getFileName()).get(), flags & VDRoptional);
    // A file of one part is opened at once, unless local optimizations are disabled. One of four
    // parts is opened only for a local activity; otherwise it is left to the agents.
    const bool isReadHere =
        datafile &&
        (isLocal || (datafile->getNumParts() == 1 && !queryFactory.queryOptions().disableLocalOptimizations));
    if (isReadHere)
        localFile.open(*datafile, helper, *this, node.tree.readBool("att[@name='preload']/@value"));
}

void DiskReadFactory::getXrefInfo(IPropertyTree &reply, const IQuirnContextLogger &) const
{
    if (datafile)
        return addXrefFileInfo(reply, *datafile);
    const Owned<IHVundArg> helperInstance(helperFactory());
    auto &helper = helperAs<IHVundDiskReadBaseArg>(*helperInstance, id, kind);
    if (!(helper.getFlags() & (VDXvarfilename | VDXdynamicfilename)))
        addXrefByName(reply, RtlText(helper.getFileName()).get());
}

// ---- What all kinds have in common -------------------------------------------------------------------------------

DiskReadActivity::DiskReadActivity(IQuirnAgentContext *ctx, const DiskReadFactory *factory, IProbeManager *probeManager)
    : SourceActivity(ctx, factory, probeManager), factory(*factory),
      remote(factory->maySkip, ctx, *this, factory->remoteId, meta, *basehelper, *this, false)
{
}

void DiskReadActivity::onCreate(IHVundArg *newColocalParent)
{
    SourceActivity::onCreate(newColocalParent);
    // If the server finds a file at run time, agents ask the server for it. Only a reader of their replies can answer,
    // so requests are sent only when somebody reads.
    remote.onCreate(newColocalParent, factory.isNamedAtRunTime);
}

void DiskReadActivity::doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused)
{
    SourceActivity::doStart(parentExtractSize, parentExtract, paused);
    remote.onStart(parentExtractSize, parentExtract);
    setLimits();
    // When the helper rules out any match, no name is resolved and numParts stays 0, so neither
    // source is started and no file is read.
    const bool canMatchAny = helper.canMatchAny();
    if (canMatchAny && factory.isNamedAtRunTime) {
        const RtlText fileName(helper.getFileName());
        varFileInfo.take(
            resolveLFNFlat(fileName.get(), helper.getFlags() & VDRoptional, factory.isActivityCodeSigned()));
    }
    const IResolvedFile *file = queryFile();
    const unsigned numParts = canMatchAny && file ? file->getNumParts() : 0;
    // `file` is used only behind numParts == 1, which a null file cannot give. One part is
    // normally read here, while three parts go to the agents unless the activity is local.
    const bool isReadHere =
        factory.isLocal || (numParts == 1 && !ctx->queryOptions().disableLocalOptimizations && !file->isLeftAlone());
    if (numParts && isReadHere) {
        openLocal();
        startLocal();
    } else if (numParts) {
        remote.ask(0, 0);
    }
    remote.flush();
    remote.senddone();
}

void DiskReadActivity::openLocal()
{
    // Starts from the file that the factory opened. If it opened none, as with a name known only
    // at run time, the file is opened now.
    localFile = factory.localFile;
    if (!localFile.manager)
        localFile.open(*queryFile(), helper, factory, false);
    // createSegmentMonitors calls append, which adds to this filter. Conditions of the previous
    // run would otherwise still apply.
    postFilter.clear();
    helper.createSegmentMonitors(this);
    const bool isGrouped = helper.queryDiskRecordSize()->isGrouped();
    const bool isText = factory.expectedFileMode() != FileFormatMode::flat;
    // An index has its own order, which would tear groups apart.
    if (!isGrouped && !isText)
        reader.take(localFile.manager->selectKey(postFilter, localFile.translators.get(), *this));
    // Taken for grouped and text files, and also when selectKey offers no reader.
    if (!reader)
        reader.take(localFile.manager->createReader(postFilter, isGrouped, 0, 0, 1, localFile.translators.get()));
    REQUIRE(reader);
    helper.setCallback(reader.get());
}

void DiskReadActivity::serializeConditions(MemoryBuffer &out)
{
    KeptConditions conditions;
    helper.createSegmentMonitors(&conditions);
    conditions.serialize(helper.queryProjectedDiskRecordSize()->queryRecordAccessor(true), out);
}

void DiskReadActivity::append(IKeySegmentMonitor *) { throwInternalError(); }

void DiskReadActivity::append(FFoption, const IFieldFilter *taken)
{
    // Takes ownership at once, so a wild filter, which excludes nothing, is released on return.
    Owned<const IFieldFilter> filter(taken);
    if (!filter->isWild())
        postFilter.addFilter(filter.detach());
}

void DiskReadActivity::stop()
{
    remote.onStop();
    SourceActivity::stop();
}

void DiskReadActivity::reset()
{
    SourceActivity::reset();
    remote.onReset();
    // The helper was given the reader's address in openLocal. It has to be taken back before the
    // reader is released.
    if (reader)
        helper.setCallback(nullptr);
    reader.clear();
    // Drops only this activity's copy; the factory keeps its own for the next start.
    localFile = {};
    varFileInfo.clear();
}

void DiskReadActivity::gatherStats(CRuntimeStatisticCollection &merged) const
{
    SourceActivity::gatherStats(merged);
    remote.gatherStats(merged);
}

void DiskReadActivity::onLimitExceeded(bool isKeyed)
{
    remote.skipAtLimit(helper.getFlags(), isKeyed);
    if (isKeyed)
        UNIMPLEMENTED;
    IHVundCompoundExtra *limits = helper.queryCompoundExtra();
    REQUIRE(limits);
    limits->onLimitExceeded();
}

const void *DiskReadActivity::createLimitFailRow(bool isKeyed)
{
    return remote.makeLimitRow(helper.getFlags(), isKeyed, helper.queryLimitTransformExtra(), rowAllocator.get());
}

namespace {

// ---- Kinds that return rows --------------------------------------------------------------------------------------

/// Rows that are read in this process go through the adaptor, too, so that limits and groups work in the same way.
class RowReadActivity : public ReturnsBatches<DiskReadActivity>, public ILocalRowSource
{
public:
    using ReturnsBatches::ReturnsBatches;

    const void *nextLocalRow(bool &isEnd) final
    {
        // A null row means the end of a group or, if makeRow sets `isEnd`, the end of the file.
        return wrapped([&] { return makeRow(isEnd); });
    }

protected:
    const void *makeNext() final { return counted(remote.nextRow()); }
    virtual const void *makeRow(bool &isEnd) = 0;

    /// Makes a row from the text at `pos`. Failures name the line.
    template <class Transform>
    size32_t namingLine(const IDirectStreamReader &stream, offset_t pos, const Transform &transform) const
    {
        // `pos` has to be where the failing text starts, taken before the stream moves on. The
        // exception that nameLine returns is thrown in place of the caught one.
        try {
            return transform();
        } catch (IException *e) {
            throw nameLine(e, *localFile.manager, localFile.translators.get(), stream, pos);
        }
    }

    void setLimits() final
    {
        IHVundCompoundExtra *limits = helper.queryCompoundExtra();
        REQUIRE(limits);
        remote.setLimits(limits->getRowLimit(), noRowLimit, limits->getChooseNLimit());
    }
    void startLocal() override { remote.injectResult(Owned<IMessageResult>(createLocalRowsResult(*this))); }
};

class CQuirnServerDiskReadActivity final : public RowReadActivity
{
public:
    using RowReadActivity::RowReadActivity;

protected:
    void startLocal() override
    {
        // Set before the rows are injected, because makeRow may be called from then on.
        someInGroup = false;
        RowReadActivity::startLocal();
    }
    const void *makeRow(bool &isEnd) override
    {
        while (const byte *row = reader->nextRow()) {
            // Set even for rows that are filtered out, so a group left empty is not taken for the
            // end. For one rejected row, null, null, the first null ends the group and only the
            // second sets isEnd.
            someInGroup = true;
            size32_t size = 0;
            RtlDynamicRowBuilder builder(rowAllocator.get());
            if (readHelper.canMatch(row))
                size = readHelper.transform(builder, row);
            reader->finishedRow();
            if (size)
                return builder.finish(size);
        }
        isEnd = !std::exchange(someInGroup, false);
        return nullptr;
    }

private:
    IHVundDiskReadArg &readHelper = helperOf<IHVundDiskReadArg>();
    bool someInGroup = false; // a row was read since the last null
};

class CQuirnServerDiskNormalizeActivity final : public RowReadActivity
{
public:
    using RowReadActivity::RowReadActivity;

protected:
    void startLocal() override
    {
        firstPending = true;
        RowReadActivity::startLocal();
    }
    /// The reader's row is valid until all its children were made.
    const void *makeRow(bool &isEnd) override
    {
        for (;;) {
            if (firstPending && !findFirst()) {
                isEnd = true;
                return nullptr;
            }
            RtlDynamicRowBuilder builder(rowAllocator.get());
            const size32_t size = normalizeHelper.transform(builder);
            // A file row with three children is transformed three times, and next returns true,
            // true, false. The last answer releases the file row and makes the next step look for
            // another.
            firstPending = !normalizeHelper.next();
            if (firstPending)
                reader->finishedRow();
            if (size)
                return builder.finish(size);
            // Reached when the transform left out a child. A long run of these returns nothing to
            // the caller, so the check has to happen here.
            checkStep();
        }
    }

private:
    bool findFirst()
    {
        // A single null only ends a group and is passed over, so the output has no groups. Two in
        // succession end the file.
        for (unsigned nulls = 0; nulls < 2;) {
            const byte *row = reader->nextRow();
            nulls = row ? 0 : nulls + 1;
            // The row stays open on success, since transform still needs it; makeRow finishes it
            // after the last child.
            if (row && normalizeHelper.first(row))
                return true;
            if (row)
                reader->finishedRow();
        }
        return false;
    }

    IHVundDiskNormalizeArg &normalizeHelper = helperOf<IHVundDiskNormalizeArg>();
    bool firstPending = true; // the next step reads a new row of the file
};

class CQuirnServerCsvReadActivity final : public RowReadActivity
{
public:
    using RowReadActivity::RowReadActivity;

    void reset() override
    {
        RowReadActivity::reset();
        csvSplitter.reset();
    }

protected:
    void startLocal() override
    {
        streamReader = reader->queryDirectStreamReader();
        REQUIRE(streamReader);
        ICsvParameters *csvInfo = readHelper.queryCsvParameters();
        // Only the first part of a file holds the header. A local activity whose data begins with
        // part 2 skips no lines, while a read of the whole file does.
        const bool hasHeader = !factory.isLocal || streamReader->queryFilePart() == 1; // empty parts are skipped
        headerLines = hasHeader ? csvInfo->getHeaderLines() : 0;
        check.begin(queryCsvFields(readHelper), ctx->queryOptions().refusesBrokenFiles);
        initSplitter(csvSplitter, readHelper.getMaxColumns(), csvInfo, queryFile());
        RowReadActivity::startLocal();
    }
    const void *makeRow(bool &isEnd) override
    {
        // splitLine leaves the stream at the start of the line. It moves on only after the
        // transform, as the split fields may lie in the stream's buffer and `tell` has to give the
        // place of this line.
        while (const size32_t length = splitLine()) {
            size32_t size = 0;
            RtlDynamicRowBuilder builder(rowAllocator.get());
            // A header line keeps size 0 and is skipped like a rejected one. With one header line,
            // the second line is the first to be transformed.
            if (headerLines)
                --headerLines;
            else
                size = namingLine(*streamReader, streamReader->tell(), [&] {
                    return readHelper.transform(builder, csvSplitter.queryLengths(), csvSplitter.queryData());
                });
            streamReader->skip(length);
            if (size)
                return builder.finish(size);
        }
        if (check.countShortLines())
            fprintf(stderr, "Note: %u lines of %s have fewer columns than there are fields\n", check.countShortLines(),
                    RtlText(readHelper.getFileName()).get());
        isEnd = true;
        return nullptr;
    }

private:
    size32_t splitLine()
    {
        return namingLine(*streamReader, streamReader->tell(), [&] {
            const size32_t length = csvSplitter.splitLine(streamReader, factory.maxCsvRowSize);
            // A length of 0 is the end of the text. The checks run inside namingLine, so their
            // failures name the line, too.
            length ? check.checkLine(csvSplitter, headerLines) : check.checkEnd(headerLines);
            return length;
        });
    }

    IHVundCsvReadArg &readHelper = helperAs<IHVundCsvReadArg>(*basehelper, activityId, getKind());
    CSVSplitter csvSplitter;
    IDirectStreamReader *streamReader = nullptr;
    unsigned headerLines = 0; // header lines that are still to be skipped
    CsvCheck check;
};

/// Reads XML and JSON.
class CQuirnServerXmlReadActivity final : public RowReadActivity, public IXMLSelect, public IVundDiskCallback
{
public:
    using RowReadActivity::RowReadActivity;

    void reset() override
    {
        // The parser reads from the stream of the reader, so it goes before the base class
        // releases that.
        xmlParser.clear();
        lastMatch.clear();
        RowReadActivity::reset();
    }
    void match(IColumnProvider &entry, offset_t startOffset, offset_t) override
    {
        // The parser calls this during next. The element is linked to outlive the call, and its
        // offset serves both error messages and the file positions below.
        fileoffset = startOffset;
        lastMatch.set(&entry);
    }
    void foundRow(const IPropertyTree &row) override { check.noteRow(row, checkedFormat); }
    void foundPlace() override { check.notePlace(); }
    uint64_t getFilePosition(const void *) override { return streamReader->makeFilePosition(fileoffset); }
    uint64_t getLocalFilePosition(const void *) override { return streamReader->makeFilePositionLocal(fileoffset); }
    const char *queryLogicalFilename(const void *) override { return streamReader->queryLogicalFilename(fileoffset); }
    const byte *lookupBlob(uint64_t) override { UNIMPLEMENTED; }

protected:
    void startLocal() override
    {
        streamReader = reader->queryDirectStreamReader();
        REQUIRE(streamReader);
        rowTransformer.set(readHelper.queryTransformer());
        IOutputMetaData *const meta = readHelper.queryOutputMeta();
        // Fields are checked only if the rows are made by the output format's own transformer. Any
        // other may read names that the format does not show.
        const bool isChecked =
            ctx->queryOptions().refusesBrokenFiles && rowTransformer.get() == queryXmlTransformer(meta);
        checkedFormat = isChecked ? meta : nullptr;
        const RtlText path(readHelper.getIteratorPath());
        const unsigned flags = readHelper.getFlags();
        xmlParser.take(createMarkupPartsParse(*streamReader, getKind() == VAKjsonread, path.get(), *this,
                                              flags & VDRxmlnoroot, flags & VDRusexmlcontents));
        RowReadActivity::startLocal();
    }
    const void *makeRow(bool &isEnd) override
    {
        while (xmlParser->next()) {
            // A step of the parser need not complete a row, so steps without a match are passed
            // over.
            if (!lastMatch)
                continue;
            RtlDynamicRowBuilder builder(rowAllocator.get());
            const size32_t size = namingLine(*streamReader, fileoffset,
                                             [&] { return rowTransformer->transform(builder, lastMatch.get(), this); });
            // Without this, the next step without a match would transform the same element again.
            lastMatch.clear();
            if (size)
                return builder.finish(size);
        }
        const RtlText file(readHelper.getFileName()), path(readHelper.getIteratorPath());
        // An unexpected document is refused only if the option is on and the query does not allow
        // a missing root; otherwise the result just ends.
        if (ctx->queryOptions().refusesBrokenFiles && check.isOther() && !(readHelper.getFlags() & VDRxmlnoroot))
            throwErrorf(MSGAUD_user, errorBadText,
                        "%s has no rows at the path %s. It may be an error message, or not have been delivered whole",
                        file.get(), path.get());
        if (runOnce && check.hasNoRows()) // the user would only see that no rows were written
            fprintf(stderr, "Note: %s has nothing at the path %s\n", file.get(), path.get());
        for (const std::string &field : check.checkFields(file.get()))
            fprintf(stderr, "Note: no row of %s has %s\n", file.get(), field.c_str());
        isEnd = true;
        return nullptr;
    }

private:
    IHVundXmlReadArg &readHelper = helperAs<IHVundXmlReadArg>(*basehelper, activityId, getKind());
    Linked<IXmlToRowTransformer> rowTransformer;
    Owned<IXMLParse> xmlParser;
    Linked<IColumnProvider> lastMatch;
    IDirectStreamReader *streamReader = nullptr;
    offset_t fileoffset = 0;                  // position of the last match
    // Neither startLocal nor reset clears it, so rows seen in one run still count when a later one
    // ends.
    MarkupCheck check;                        // of all runs
    IOutputMetaData *checkedFormat = nullptr; // null: the file need not have all fields
};

// ---- The factory -------------------------------------------------------------------------------------------------

class CQuirnServerDiskReadActivityFactory final : public DiskReadFactory
{
public:
    using DiskReadFactory::DiskReadFactory;
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        switch (kind) {
        case VAKdiskread:
            return new CQuirnServerDiskReadActivity(ctx, this, probeManager);
        case VAKcsvread:
            return new CQuirnServerCsvReadActivity(ctx, this, probeManager);
        case VAKxmlread:
        case VAKjsonread:
            return new CQuirnServerXmlReadActivity(ctx, this, probeManager);
        case VAKdisknormalize:
            return new CQuirnServerDiskNormalizeActivity(ctx, this, probeManager);
        case VAKdiskcount:
            // This kind and the two after it return results instead of file rows. Their classes
            // are private to diskaggregate.cpp, so functions create them.
            return createDiskCountActivity(ctx, this, probeManager);
        case VAKdiskaggregate:
            return createDiskAggregateActivity(ctx, this, probeManager);
        case VAKdiskgroupaggregate:
            return createDiskGroupAggregateActivity(ctx, this, probeManager);
        default:
            throwInternalError();
        }
    }
};

} // namespace

ServerActivityCreator *const createQuirnServerDiskReadActivityFactory =
    createFactory<CQuirnServerDiskReadActivityFactory>;
