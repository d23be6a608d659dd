#include "kzn/kznfile/lazyfile.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/filelookup.h"
#include "platform/core/errorof.h"
#include "platform/io/compress.h"
#include "platform/observe/log.h"
#include "platform/observe/repeated.h"
#include "platform/store/filemark.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <unistd.h>

std::atomic<unsigned> numFilesOpen[NumLocalities], filesReopened;
std::atomic<uint64_t> reopenedDelayNs;
std::atomic<unsigned> faultyCopiesFound;

// ---- Is this the file that was published? ---------------------------------------------------------------------------

bool PartVersion::isSameTime(const CDateTime &other) const
{
    // Published times have whole seconds, but times on a disk are more precise.
    return modified.isNull() || (!other.isNull() && other.secondsSince(modified) == 0);
}

/// Agents try their copies again with each request.
static void logMismatch(const StringBuffer &text)
{
    if (isDueAgain(text.text()))
        DBGLOG("%s", text.text());
}

static bool isDateValid(IFile &file, const PartVersion &version)
{
    CDateTime actual;
    if (file.isURL() || version.modified.isNull())
        return true;
    if (file.getModified(actual) && std::llabs(actual.secondsSince(version.modified)) <= fileTimeFuzzySeconds)
        return true;
    StringBuffer actualText, expected, text;
    logMismatch(text.appendFormat("File date mismatch for '%s': local %s, DFS %s", file.queryFilename(),
                                  actual.getText(actualText).text(), version.modified.getText(expected).text()));
    return ignoreFileDateMismatches;
}

QuirnFileStatus fileUpToDate(IFile &file, const PartVersion &version)
{
    offset_t size = file.size();
    if (size == unknownFileSize)
        return FileNotFound;
    if (version.size != unknownFileSize && !version.isCompressed && size != version.size) {
        StringBuffer text;
        logMismatch(text.appendFormat("File size mismatch for '%s': local %llu, DFS %llu", file.queryFilename(),
                                      (unsigned long long)size, (unsigned long long)version.size));
        if (!ignoreFileSizeMismatches)
            return FileSizeMismatch;
    }
    if (isDateValid(file, version))
        return FileIsValid;
    return file.exists() ? FileDateMismatch : FileNotFound; // it may have been deleted in the meantime
}

std::optional<FileStamp> lookAtFile(const char *path)
{
    try {
        return getFileStamp(path);
    } catch (IException *e) {
        e->Release();
        return {};
    }
}

// ---- Life -----------------------------------------------------------------------------------------------------------

static std::atomic<uint64_t> lastPartId{0};

CQuirnLazyFileIO::CQuirnLazyFileIO(IFile *target, const PartVersion &version)
    : target(target), version(version), id(++lastPartId)
{
}

CQuirnLazyFileIO::~CQuirnLazyFileIO() { closeCopy(); }

void CQuirnLazyFileIO::beforeDispose()
{
    if (cached)
        cached->removeCache(this);
}

void CQuirnLazyFileIO::addSource(IFile *taken)
{
    if (doTrace(traceQuirnFiles, traceMax))
        DBGLOG("Adding information for location %s for %s", taken->queryFilename(), queryFilename());
    LockScope block(crit);
    sources.append(taken);
}

void CQuirnLazyFileIO::setCache(IQuirnFileCache *cache, unsigned idx)
{
    REQUIRE(!cached);
    cached.link(cache);
    fileIdx = idx;
}

bool CQuirnLazyFileIO::isReplaced() const
{
    if (remote)
        return false;
    LockScope block(crit);
    const FileStamp found = getStamp();
    const std::optional<FileStamp> now = lookAtFile(queryFilename());
    return (found.exists() && (!now || now->exists()) && now != found) || isRestored();
}

bool CQuirnLazyFileIO::hasLostName() const
{
    if (remote)
        return false;
    LockScope block(crit);
    const FileStamp found = getStamp();
    return found.exists() && lookAtFile(queryFilename()) != found;
}

bool CQuirnLazyFileIO::isRestored() const
{
    if (remote)
        return false;
    LockScope block(crit);
    const FileStamp known = getStamp(), now = lookAtFile(queryFilename()).value_or(FileStamp());
    LockScope faultBlock(faultLock);
    if (!hasFault)
        return now == known && isDamaged();
    const int64_t changedNs = getLastChangeNs(queryFilename()); // 0 says nothing: nobody would test the copy any more
    return now.exists() && now.isVersionOf(known) && changedNs && changedNs != fault.changedNs;
}

bool CQuirnLazyFileIO::isDamaged() const
{
    LockScope block(crit);
    return mapped && mapped->isDamaged();
}

// ---- Faulty copies --------------------------------------------------------------------------------------------------

void CQuirnLazyFileIO::noteFault(Fault found)
{
    if (remote)
        return;
    found.changedNs = getLastChangeNs(queryFilename());
    {
        LockScope block(faultLock);
        if (hasFault)
            return;
        fault = found;
        hasFault = true;
        ++faultyCopiesFound; // comes last: runs that see it leave the copy alone
    }
    if (cached) {
        cached->noteFaulty(this);
        lookAgainLater();
    }
    const FileStamp before = getStamp(), now = lookAtFile(queryFilename()).value_or(FileStamp());
    const bool isReplaced = before.exists() && now.exists() && !now.isOf(before);
    if (!isReplaced)
        logOperatorError(errorFile, "%s. %s", found.reason.c_str(),
                         isReplaceable ? "Until this copy is restored, agents are asked instead"
                                       : "Restore this copy, because no other node can be asked instead");
    askForReload();
}

std::string CQuirnLazyFileIO::getFault() const
{
    LockScope block(faultLock);
    return hasFault ? fault.reason : "";
}

bool CQuirnLazyFileIO::testAgain()
{
    Fault known;
    {
        LockScope block(faultLock);
        if (!hasFault)
            return true;
        known = fault;
    }
    if (known.isDamage)
        return false;
    try {
        constexpr size32_t enough = 0x100000;
        std::string bytes(std::min(known.length, enough), '\0');
        getOpenCopy()->io->read(known.pos, size32_t(bytes.size()), bytes.data());
    } catch (IException *e) {
        e->Release();
        return false;
    }
    hasFault = false;
    DBGLOG("%s can be read again", queryFilename());
    return true;
}

// ---- Opening and closing --------------------------------------------------------------------------------------------

/// Reads a file that has no name and no descriptor any more.
class MappedReader final : public CInterfaceOf<IFileIO>
{
public:
    MappedReader(IMappedFile *file, const char *name) : file(file), name(name) {}

    size32_t read(offset_t pos, size32_t len, void *data) override
    {
        if (pos >= size())
            return 0;
        const auto got = size32_t(std::min<offset_t>(len, size() - pos));
        memcpy(data, file->queryData() + pos, got);
        if (file->isDamaged())
            throwErrorf(errorFile, "Could not read file %s", name.get());
        return got;
    }
    offset_t size() override { return file->querySize(); }
    size32_t write(offset_t, size32_t, const void *) override { throwInternalError(); }
    offset_t appendFile(IFile *, offset_t, offset_t) override { throwInternalError(); }
    void setSize(offset_t) override { throwInternalError(); }
    void flush() override {}
    void close() override {}
    uint64_t getStatistic(StatisticKind) override { return 0; }

private:
    const Linked<IMappedFile> file;
    const StringAttr name;
};

Owned<CQuirnLazyFileIO::OpenCopy> CQuirnLazyFileIO::getOpenCopy()
{
    LockScope block(crit);
    if (!current)
        openAnySource();
    return Owned<OpenCopy>(current.getLink());
}

/// Opens the first source that works. It tries each source twice. The second time, it also notes what is wrong.
void CQuirnLazyFileIO::openAnySource()
{
    if (openDeleted())
        return noteOpen();
    const unsigned count = sources.length();
    REQUIRE(count);
    StringBuffer reasons;
    for (unsigned tries = 0; tries < 2 * count; ++tries, ++currentIdx) {
        if (currentIdx >= count)
            currentIdx = 0;
        IFile &source = *sources.item(currentIdx);
        QuirnFileStatus outcome = openSource(source);
        if (current)
            return noteOpen();
        if (tries < count)
            continue;
        reasons.append(' ').append(source.queryFilename());
        const bool isDenied = access(source.queryFilename(), R_OK) != 0 && errno == EACCES;
        reasons.append(isDenied                      ? ": Permission denied"
                       : outcome == FileDateMismatch ? ": FileDateMismatch"
                       : outcome == FileNotFound     ? ": FileNotFound"
                       : outcome == FileSizeMismatch ? ": FileSizeMismatch"
                                                     : "");
    }
    askForReload();
    if (doTrace(traceQuirnFiles))
        dump();
    StringBuffer message;
    message.appendFormat("Failed to open file %s at any of the following remote locations %s", queryFilename(),
                         reasons.text());
    noteFault({message.text(), 0, 0, false});
    throwError(MSGAUD_operator, errorFileOpen, message.text());
}

/// Returns false if the file still has its name, or was not mapped when it was closed.
bool CQuirnLazyFileIO::openDeleted()
{
    if (remote || !mapped || mapped->isDamaged() || !findUniqueSuffix(queryFilename()) || !hasLostName())
        return false;
    Owned<IFileIO> io(new MappedReader(mapped.get(), queryFilename()));
    if (version.isCompressed && !version.isKey)
        io.take(createCompressedFileReader(io.detach(), queryFilename()));
    current.take(new OpenCopy);
    current->source = target;
    current->io = std::move(io);
    current->kind = LocalFiles;
    return true;
}

void CQuirnLazyFileIO::dump() const
{
    DBGLOG("LazyFileIO object %s has %u sources:", queryFilename(), sources.length());
    for (unsigned i = 0; i < sources.length(); ++i)
        DBGLOG("%c %s", i == currentIdx ? '*' : ' ', sources.item(i)->queryFilename());
}

/// Has the file looked up again, because it may have been replaced, and its queries can then use the new one. This is
/// done only now and then, because the file may be lost.
void CQuirnLazyFileIO::askForReload()
{
    constexpr uint64_t intervalNs = 10'000'000'000;
    const uint64_t now = nsTick();
    uint64_t last = reloadAskedAt;
    if (cached && (!last || now - last > intervalNs) && reloadAskedAt.compare_exchange_strong(last, now))
        noteResolvedFileChanged();
}

QuirnFileStatus CQuirnLazyFileIO::openSource(IFile &source)
{
    QuirnFileStatus outcome = FileNotFound;
    try {
        if (doTrace(traceQuirnFiles, traceDetailed))
            DBGLOG("Trying to open %s", source.queryFilename());
        const FileStamp found = getStamp(), stamp = found.exists() ? getFileStamp(queryFilename()) : found;
        outcome = fileUpToDate(source, version);
        if (outcome == FileIsValid && lastAccess && stamp != found)
            outcome = FileDateMismatch; // its readers know another version
        if (outcome != FileIsValid)
            return outcome;
        setStamp(stamp);
        Owned<OpenCopy> copy(new OpenCopy);
        copy->source.link(&source);
        copy->kind = remote ? RemoteFiles : LocalFiles;
        copy->io.take(version.isCompressed && !version.isKey ? createCompressedFileReader(&source)
                                                             : source.open(IFOread));
        if (!copy->io) {
            logOperatorError(errno, "Could not open %s: %s", source.queryFilename(), strerrordesc_np(errno));
            return outcome;
        }
        if (doTrace(traceQuirnFiles))
            DBGLOG("Opening %s", source.queryFilename());
        current = std::move(copy);
    } catch (IException *e) { // the next source may work
        Owned<IException> failure(e);
        logException(MCoperatorError, e, "While opening %s", source.queryFilename());
    }
    return outcome;
}

void CQuirnLazyFileIO::noteOpen()
{
    open = true;
    uint64_t now = nsTick();
    if (uint64_t last = lastAccess.exchange(now)) {
        filesReopened++;
        reopenedDelayNs += now - last;
    }
    SettingLocality kind = current->kind;
    if (++numFilesOpen[kind] > maxFilesOpen[kind] && cached)
        cached->closeExpired(kind == RemoteFiles);
}

void CQuirnLazyFileIO::closeCopy()
{
    if (!current)
        return;
    Owned<OpenCopy> closed = std::move(current); // its readers may still use it for a moment
    open = false;
    --numFilesOpen[closed->kind];
    try {
        for (unsigned i = 0; i < diskLocalStatistics.count(); ++i) {
            StatisticKind kind = diskLocalStatistics.kindAt(i);
            fileStats.mergeValue(kind, closed->io->getStatistic(kind));
        }
    } catch (IException *e) {
        Owned<IException> failure(e);
        if (doTrace(traceQuirnFiles))
            DBGLOG("setFailure ignoring exception %s from IFileIO close", messageOf(*e).c_str());
    }
}

/// A file of the catalogue is deleted when another one takes its name. So it stays mapped, which needs no descriptor.
/// If it was deleted just now, it stays open.
void CQuirnLazyFileIO::close()
{
    LockScope block(crit);
    lastAccess = nsTick();
    if (current && !remote && findUniqueSuffix(queryFilename()) && !Owned<IMappedFile>(getMappedFile()))
        return;
    closeCopy();
}

// ---- Reading --------------------------------------------------------------------------------------------------------

size32_t CQuirnLazyFileIO::read(offset_t pos, size32_t len, void *data)
{
    constexpr unsigned maxAttempts = 2;
    for (unsigned attempt = 1;; ++attempt) {
        Owned<OpenCopy> copy = getOpenCopy();
        const char *name = copy->source->queryFilename();
        try {
            size32_t got = copy->io->read(pos, len, data);
            const bool isSizeKnown = version.size != unknownFileSize && !version.isCompressed;
            if (got < len && isSizeKnown && pos + got < version.size && !ignoreFileSizeMismatches)
                throwErrorf(errorFile, "it ends after %llu of %llu bytes", (unsigned long long)(pos + got),
                            (unsigned long long)version.size);
            lastAccess.store(nsTick(), std::memory_order_relaxed);
            if (cached && copy->kind == LocalFiles)
                cached->noteRead(fileIdx, pos, got);
            return got;
        } catch (IException *e) {
            Owned<IException> failure(e);
            if (!hasFault) // otherwise, it is known
                logOperatorError("Failed to read length %u offset %llx file %s [%s]", len, (unsigned long long)pos,
                                 name, messageOf(*e).c_str());
        }
        leaveSource(*copy);
        if (attempt < maxAttempts)
            continue;
        StringBuffer message;
        message.appendFormat("Failed to read length %u offset %llx file %s after %u attempts", len,
                             (unsigned long long)pos, name, maxAttempts);
        noteFault({message.text(), pos, len, false});
        throw static_cast<IPassingFailure *>(new ErrorOf<IPassingFailure>(MSGAUD_operator, errorFile, message.text()));
    }
}

/// Moves on to the next source, unless another reader has done so, or a copy has replaced the source.
void CQuirnLazyFileIO::leaveSource(const OpenCopy &failed)
{
    LockScope block(crit);
    if (current.get() != &failed)
        return;
    closeCopy();
    mapped.clear();
    ++currentIdx;
}

offset_t CQuirnLazyFileIO::size()
{
    Owned<OpenCopy> copy = getOpenCopy();
    lastAccess = nsTick();
    return copy->io->size();
}

uint64_t CQuirnLazyFileIO::getStatistic(StatisticKind kind)
{
    LockScope block(crit);
    return fileStats.get(kind) + (current ? current->io->getStatistic(kind) : 0);
}

IMappedFile *CQuirnLazyFileIO::getMappedFile()
{
    LockScope block(crit);
    if (remote)
        return nullptr;
    if (!mapped) {
        mapped.take(getOpenCopy()->source->openMapped());
        if (hasLostName())
            mapped.clear(); // the name may belong to another file, while this one is open
    }
    return mapped.getLink();
}

size32_t CQuirnLazyFileIO::write(offset_t, size32_t, const void *) { throwInternalError(); }
offset_t CQuirnLazyFileIO::appendFile(IFile *, offset_t, offset_t) { throwInternalError(); }
void CQuirnLazyFileIO::setSize(offset_t) { throwInternalError(); }

// ---- Copying to the target ------------------------------------------------------------------------------------------

void CQuirnLazyFileIO::startCopying()
{
    LockScope block(crit);
    if (remote && currentIdx) {
        closeCopy();
        currentIdx = 0;
    }
    if (!current)
        openAnySource();
    copying = true;
}

bool CQuirnLazyFileIO::createHardFileLink()
{
    IArrayOf<IFile> candidates;
    {
        LockScope block(crit);
        for (unsigned i = 0; i < sources.length(); ++i)
            candidates.append(linked(sources.item((currentIdx + i) % sources.length())));
    }
    StringBuffer targetDrive;
    splitFilename(queryFilename(), &targetDrive, nullptr, nullptr, nullptr);
    for (IFile *source : candidates) {
        StringBuffer drive;
        splitFilename(source->queryFilename(), &drive, nullptr, nullptr, nullptr);
        try {
            if (!equalNoCase(drive.text(), targetDrive.text()) || fileUpToDate(*source, version) != FileIsValid)
                continue;
            DBGLOG("Trying to create Hard Link for %s", source->queryFilename());
            createHardLink(queryFilename(), source->queryFilename());
            return true;
        } catch (IException *e) { // the file is copied instead
            e->Release();
        }
    }
    DBGLOG("Could not create any hard links for %s", queryFilename());
    return false;
}

bool CQuirnLazyFileIO::copyComplete()
{
    const FileStamp copied = getFileStamp(queryFilename());
    bool isValid = fileUpToDate(*target, version) == FileIsValid;
    LockScope block(crit);
    copying = false;
    if (!isValid)
        return false;
    closeCopy();
    mapped.clear();
    sources.clear();
    sources.append(target.getLink());
    setStamp(copied);
    currentIdx = 0;
    remote = false;
    if (!lazyOpen)
        openAnySource();
    return true;
}
