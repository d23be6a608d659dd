#include "kzn/kznfile/dynamicfiles.h"
#include "kzn/kzn/errors.h"

#include "kzn/kzn/packetheader.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/createresolvedfile.h"
#include "kzn/kznfile/filecache.h"
#include "kzn/kznfile/filequestion.h"
#include "platform/core/buffer.h"
#include "platform/core/clock.h"
#include "platform/observe/contextlogger.h"
#include "platform/threads/readingrun.h"
#include "platform/udp/messagepacker.h"
#include "platform/udp/transport.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <vector>

namespace {

/// Throws. This is no error of the query: the server may be busy with rows of other agents, and will ask again.
[[noreturn]] void throwNoAnswer()
{
    throwError(errorServerAborted, "Failed to get response from server for dynamic file callback");
}

/// A question to the server that has sent a packet, and its answer. Each of them is one datagram, which may be lost.
class FileCallback
{
public:
    FileCallback(const IQuirnContextLogger &logctx, const char *lfn, const QuirnPacketHeader &packet, bool isOpt,
                 bool isLocal)
        : logctx(logctx), header(packet, QUIRN_FILECALLBACK, 0), pending(QOQ->notePendingCallback(packet, lfn))
    {
        FileQuestion{isOpt, isLocal, lfn}.write(question);
    }
    ~FileCallback() { QOQ->removePendingCallback(pending); }

    MemoryBuffer &ask()
    {
        const unsigned longest = callbackTimeout;
        const uint64_t total = uint64_t(callbackRetries) * longest;
        ElapsedTimer timer;
        for (unsigned wait = std::min(100u, longest);; wait = std::min(wait * 2, longest)) {
            send();
            const uint64_t elapsed = timer.elapsedMs();
            if (hasAnswerWithin(unsigned(std::min<uint64_t>(wait, total - std::min(elapsed, total)))))
                return pending->queryData();
            if (timer.elapsedMs() >= total)
                break;
            logctx.CTXLOG("timed out waiting for server callback - retrying");
        }
        logctx.CTXLOG("Failed to get response from server for dynamic file callback");
        isSilent = true;
        throwNoAnswer();
    }
    bool isServerSilent() const { return isSilent; }
    const QuirnPacketHeader &queryHeader() const { return header; }

private:
    /// Throws if the request that needs the answer has ended.
    bool hasAnswerWithin(unsigned ms)
    {
        for (; ms > runCheckMs; ms -= runCheckMs) {
            if (pending->wait(runCheckMs))
                return true;
            checkRun();
        }
        return pending->wait(ms);
    }
    void send()
    {
        constexpr bool outOfBand = true, variable = true;
        Owned<IMessagePacker> output(QOQ->createOutputStream(header, outOfBand, logctx));
        void *record = output->getBuffer(question.length(), variable);
        memcpy(record, question.toByteArray(), question.length());
        output->putBuffer(record, question.length(), variable);
        output->flush();
    }

    const IQuirnContextLogger &logctx;
    const QuirnPacketHeader header;
    IPendingCallback *const pending;
    MemoryBuffer question;
    bool isSilent = false; // there was no answer at all
};

/// A file as one run reads it. All requests of the run to a channel get the same file, whatever its date is. The first
/// request asks the server, and the others wait for the result.
class FileOfRun final : public CInterface
{
public:
    FileOfRun(const char *lfn, const QuirnPacketHeader &header, bool isOpt, bool isLocal)
        : lfn(lfn), server(header.serverId), uid(header.uid), channel(header.channel), isOpt(isOpt), isLocal(isLocal)
    {
    }
    bool isOf(const char *name, const QuirnPacketHeader &header, bool opt, bool local) const
    {
        return uid == header.uid && server == header.serverId && channel == header.channel && isOpt == opt &&
               isLocal == local && isSameFileName(lfn.get(), name);
    }
    /// Called by the request that has asked. If there is no file, and isServerSilent is not set, only this request has
    /// failed.
    void finish(Linked<const IResolvedFile> found, bool isServerSilent)
    {
        LockScope block(crit);
        file = std::move(found);
        isSilent = isServerSilent;
        isFinished = true;
        finished.notify_all();
    }
    /// Returns a new reference, or null if another request has to ask.
    const IResolvedFile *wait()
    {
        LockScope block(crit);
        waitInRun(finished, crit, [this]() NEEDS_LOCK(crit) { return isFinished; });
        if (isSilent)
            throwNoAnswer();
        return file.getLink();
    }
    const IResolvedFile *getIfKnown() const
    {
        LockScope block(crit);
        return file.getLink();
    }

private:
    const StringAttr lfn;
    const ServerIdentifier server;
    const ruid_t uid;
    const unsigned channel;
    const bool isOpt, isLocal;

    mutable Mutex crit;
    Condition finished;
    bool isFinished GUARDED_BY(crit) = false, isSilent GUARDED_BY(crit) = false;
    Linked<const IResolvedFile> file GUARDED_BY(crit);
};

class CAgentDynamicFileCache final : public CInterfaceOf<IAgentDynamicFileCache>
{
public:
    const IResolvedFile *lookupDynamicFile(const IQuirnContextLogger &logctx, const char *lfn,
                                           const CDateTime &cacheDate, unsigned checksum,
                                           const QuirnPacketHeader &header, bool isOpt, bool isLocal,
                                           const WaitNote &noteWait) override
    {
        REQUIRE(lfn);
        if (doTrace(traceQuirnFiles))
            logctx.CTXLOG("lookupDynamicFile %s for packet %s", lfn, header.toString().text());
        if (const Linked<FileOfRun> ofRun = findOfRun(lfn, header, isOpt, isLocal))
            if (const IResolvedFile *known = ofRun->getIfKnown())
                return known;
        if (!cacheDate.isNull())
            if (const IResolvedFile *known = find(lfn, cacheDate, checksum, header, isOpt, isLocal))
                return known;

        // Needed even if this thread only waits for another request's answer: it throws if the thread must not wait
        FileCallback callback(logctx, lfn, header, isOpt, isLocal);
        const WaitScope waiting(noteWait);
        for (;;) {
            bool isFirst;
            const Linked<FileOfRun> ofRun = addOfRun(lfn, header, isOpt, isLocal, isFirst);
            const IResolvedFile *file =
                isFirst ? ask(*ofRun, logctx, lfn, header, isOpt, isLocal, callback) : ofRun->wait();
            if (file)
                return file;
        }
    }
    void releaseAll() override
    {
        std::vector<DynamicFile> released; // declared before the lock, because releasing a file may take other locks
        std::deque<Linked<FileOfRun>> releasedToo;
        LockScope block(crit);
        released.swap(files);
        releasedToo.swap(ofRuns);
    }

private:
    struct DynamicFile
    {
        Linked<const IResolvedFile> file;
        unsigned channel; // channel of the request that has asked
        ServerIdentifier server;
        bool isOpt;
        bool isLocal; // whether only the parts of this channel are known
    };
    struct WaitScope
    {
        explicit WaitScope(const WaitNote &noteWait) : noteWait(noteWait) { noteWait(true); }
        ~WaitScope() { noteWait(false); }
        const WaitNote &noteWait;
    };

    const IResolvedFile *ask(FileOfRun &ofRun, const IQuirnContextLogger &logctx, const char *lfn,
                             const QuirnPacketHeader &header, bool isOpt, bool isLocal, FileCallback &callback)
    {
        try {
            const DynamicFile made{fetch(logctx, lfn, callback), header.channel, header.serverId, isOpt, isLocal};
            if (!made.file->isSuperFile())
                add(made);
            ofRun.finish(made.file, false);
            return made.file.getLink();
        } catch (...) {
            forget(ofRun); // the next request asks again
            ofRun.finish({}, callback.isServerSilent());
            throw;
        }
    }
    static Linked<const IResolvedFile> fetch(const IQuirnContextLogger &logctx, const char *lfn, FileCallback &callback)
    {
        MemoryBuffer &information = callback.ask();
        if (doTrace(traceQuirnFiles, traceDetailed))
            logctx.CTXLOG("Processing information from server in response to %s",
                          callback.queryHeader().toString().text());
        return Linked<const IResolvedFile>(Owned<const IResolvedFile>(createResolvedFile(lfn, information)).get());
    }

    const IResolvedFile *find(const char *lfn, const CDateTime &date, unsigned checksum,
                              const QuirnPacketHeader &header, bool isOpt, bool isLocal);
    void add(const DynamicFile &made);
    Linked<FileOfRun> findOfRun(const char *lfn, const QuirnPacketHeader &header, bool isOpt, bool isLocal);
    Linked<FileOfRun> addOfRun(const char *lfn, const QuirnPacketHeader &header, bool isOpt, bool isLocal,
                               bool &isFirst);
    void forget(const FileOfRun &failed);

    CriticalSection crit;
    std::deque<Linked<FileOfRun>> ofRuns GUARDED_BY(crit); // the latest files, the newest first
    std::vector<DynamicFile> files GUARDED_BY(crit);       // files that were used last are at the front
};

const IResolvedFile *CAgentDynamicFileCache::find(const char *lfn, const CDateTime &date, unsigned checksum,
                                                  const QuirnPacketHeader &header, bool isOpt, bool isLocal)
{
    std::vector<DynamicFile> stale; // declared before the lock, so that they are released without it
    LockScope block(crit);
    for (size_t i = 0; i < files.size();) {
        const DynamicFile &known = files[i];
        if (known.channel != header.channel || known.server != header.serverId ||
            !equalNoCase(known.file->queryFileName(), lfn)) {
            ++i;
        } else if (!(known.file->queryTimeStamp() == date) || known.file->queryCheckSum() != checksum) {
            stale.push_back(std::move(files[i]));
            files.erase(files.begin() + i);
        } else if ((known.isLocal && !isLocal) || known.isOpt != isOpt) {
            ++i;
        } else {
            std::swap(files[0], files[i]);
            return files[0].file.getLink();
        }
    }
    return nullptr;
}

void CAgentDynamicFileCache::add(const DynamicFile &made)
{
    constexpr size_t tableSize = 20;
    std::vector<DynamicFile> dropped;
    LockScope block(crit);
    for (; files.size() > tableSize; files.pop_back())
        dropped.push_back(std::move(files.back()));
    files.insert(files.begin(), made);
}

Linked<FileOfRun> CAgentDynamicFileCache::findOfRun(const char *lfn, const QuirnPacketHeader &header, bool isOpt,
                                                    bool isLocal)
{
    LockScope block(crit);
    for (const Linked<FileOfRun> &each : ofRuns)
        if (each->isOf(lfn, header, isOpt, isLocal))
            return each;
    return {};
}

/// Returns the entry for this file. If there is none, it adds one and sets `isFirst`.
Linked<FileOfRun> CAgentDynamicFileCache::addOfRun(const char *lfn, const QuirnPacketHeader &header, bool isOpt,
                                                   bool isLocal, bool &isFirst)
{
    constexpr size_t most = 100;
    std::vector<Linked<FileOfRun>> dropped; // declared before the lock, so that they are released without it
    LockScope block(crit);
    Linked<FileOfRun> known = findOfRun(lfn, header, isOpt, isLocal);
    isFirst = !known;
    if (known)
        return known;
    for (; ofRuns.size() >= most; ofRuns.pop_back())
        dropped.push_back(std::move(ofRuns.back()));
    known.take(new FileOfRun(lfn, header, isOpt, isLocal));
    ofRuns.push_front(known);
    return known;
}

void CAgentDynamicFileCache::forget(const FileOfRun &failed)
{
    LockScope block(crit);
    std::erase_if(ofRuns, [&](const Linked<FileOfRun> &each) { return each.get() == &failed; });
}

} // namespace

// It is never destroyed, because its files may use objects that are gone when the process ends.
IAgentDynamicFileCache *queryAgentDynamicFileCache()
{
    static CAgentDynamicFileCache &cache = *new CAgentDynamicFileCache;
    return &cache;
}

void releaseAgentDynamicFileCache() { queryAgentDynamicFileCache()->releaseAll(); }
