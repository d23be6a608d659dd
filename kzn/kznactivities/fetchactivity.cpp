/*
 * Opens the parts of a data file and reads records from them by position. A fixed file is opened
 * by the factory and shared with its activities through links, while a variable one is opened by
 * openFile for the request. nextEntry has to come first for each entry, since it leads to
 * setPartNo, which sets the stream and the base that seek and readRecord use. A null stream marks
 * a missing part, and callers must test for it before they read.
 */
#include "kzn/kznactivities/fetchactivity.h"

#include "kzn/kzn/passing.h"
#include "platform/runtime/kinds.h"
#include "platform/runtime/translate.h"

// ---- Factory -------------------------------------------------------------------------------------------------------

FetchActivityFactory::FetchActivityFactory(const ActivityNode &node, const char *name, IHVundFetchContext &context)
    : CAgentActivityFactory(node, diskAgentStatistics, name)
{
    const unsigned flags = context.getFetchFlags();
    fileIsOptional = flags & FFdatafileoptional;
    // The flag for optional files is set before this, because both findFile and openFile need it.
    // For a variable file the constructor stops here and `file` stays empty until
    // setVariableFileInfo fills it.
    fileIsVariable = areFilesDynamic() || flags & (FFvarfilename | FFdynamicfilename);
    if (fileIsVariable)
        return;
    datafile = findFile(RtlText(context.getFileName()).get(), fileIsOptional);
    if (datafile)
        file = openFile(*datafile, context, queryFactory.queryChannel());
}

FetchedFile FetchActivityFactory::openFile(const IResolvedFile &resolved, IHVundFetchContext &context,
                                           unsigned channel) const
{
    FetchedFile opened;
    opened.translators.take(resolved.getTranslators(
        int(context.getProjectedFormatCrc()), context.queryProjectedDiskRecordSize(), int(context.getDiskFormatCrc()),
        context.queryDiskRecordSize(), getEnableFieldTranslation(), expectedFileMode(), queryQueryName()));
    opened.parts.take(resolved.getIFileIOArray(fileIsOptional, channel));
    return opened;
}

// ---- Activity ------------------------------------------------------------------------------------------------------

bool FetchActivity::nextEntry()
{
    if (isAborted() || !serializedCreate.remaining())
        return false;
    checkStep();
    PartNoType part;
    serializedCreate.read(part.partNo).read(part.fileNo);
    checkPartChanged(part);
    return true;
}

void FetchActivity::setPartNo(bool)
{
    // getFilePart also sets `base`, which seek subtracts. Without a file or without this part the
    // result is null, which is accepted only if the file is optional.
    Owned<IFileIO> part(file.parts ? file.parts->getFilePart(lastPartNo.partNo, base) : nullptr);
    REQUIRE_AS(part || isOpt, "rawFile != NULL");
    constexpr size32_t bytesAround = 4096; // a small buffer, because the next record is somewhere else
    stream.take(part ? createFileSerialStream(part.get(), 0, unknownFileSize, bytesAround) : nullptr);
    record.setStream(stream.get());
}

offset_t FetchActivity::seek(uint64_t position)
{
    constexpr uint64_t offsetInPart = (uint64_t(1) << 48) - 1;
    // A local position holds the place in its low 48 bits, and the base plays no role. Any other
    // position counts from the start of the whole file: with a base of 1000, position 1250 is at
    // place 250.
    const offset_t place = position & LocalPositionFlag ? position & offsetInPart : position - base;
    stream->reset(place);
    return place;
}

void FetchActivity::failRecord(const IException &failure, uint64_t position) const
{
    const IResolvedFile *resolved = varFileInfo ? varFileInfo.get() : factory.queryDataFile();
    throwErrorf(failure.errorCode(), "%s %u cannot read the record at position %llu of %s: %s",
                getActivityText(factory.getKind()), queryId(), (unsigned long long)position,
                resolved ? resolved->queryFileName() : "its file", messageOf(failure).c_str());
}

const byte *FetchActivity::readRecord(uint64_t position)
{
    // Made for the first record and then kept. It cannot be made earlier, because the translators
    // may be null if no file was found.
    if (!prefetcher)
        prefetcher.take(file.translators->getPrefetcher(0));
    seek(position);
    record.clear();
    try {
        prefetcher->readAhead(record);
    } catch (IException *e) {
        // The owner releases the exception when failRecord throws its own in its place. A failure
        // that may pass keeps its identity and is thrown on as it is.
        Owned<IException> failure(e);
        if (mayPass(*e)) // for example, the disk failed
            throw failure.detach();
        failRecord(*failure, position);
    }
    // Without a translator the result points into `record`, otherwise into `translated`. Both are
    // cleared by the next call, so the caller has to use the row first.
    const IDynamicTransform *translator = file.translators->queryTranslator(0);
    if (!translator)
        return record.queryRow();
    FetchVirtualFieldCallback callback(position);
    translated.clear();
    translator->translate(translated, callback, record.queryRow());
    return translated.toByteArray();
}

// Each entry counts as one seek and one row read, even if its part is missing. With 5 entries of
// which 2 gave no row, this notes 5 seeks, 5 rows, 3 accepted and 2 rejected.
void FetchActivity::noteStats(unsigned accepted, unsigned rejected)
{
    logctx.noteStatistic(StNumDiskSeeks, accepted + rejected);
    logctx.noteStatistic(StNumDiskRowsRead, accepted + rejected);
    logctx.noteStatistic(StNumDiskAccepted, accepted);
    logctx.noteStatistic(StNumDiskRejected, rejected);
}
