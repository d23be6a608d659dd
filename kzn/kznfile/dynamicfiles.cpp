#include "kzn/kznfile/dynamicfiles.h"
#include "kzn/kzn/errors.h"

#include "kzn/kzn/packetheader.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/createresolvedfile.h"
#include "kzn/kznfile/filecache.h"
#include "platform/core/buffer.h"
#include "platform/core/clock.h"
#include "platform/observe/contextlogger.h"
#include "platform/threads/lock.h"
#include "platform/udp/messagepacker.h"
#include "platform/udp/transport.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

/// A question to the server that sent a packet, and its answer: one datagram each, and each may be lost.
class FileCallback
{
public:
    FileCallback(const IQuirnContextLogger &logctx, const char *lfn, const QuirnPacketHeader &packet, bool isOpt,
                 bool isLocal)
        : logctx(logctx), header(packet, QUIRN_FILECALLBACK, 0), pending(QOQ->notePendingCallback(packet, lfn))
    {
        question.append(isOpt).append(isLocal).append(lfn);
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
            if (pending->wait(unsigned(std::min<uint64_t>(wait, total - std::min(elapsed, total)))))
                return pending->queryData();
            if (timer.elapsedMs() >= total)
                break;
            logctx.CTXLOG("timed out waiting for server callback - retrying");
        }
        // Not an error of the query: the server may be busy with the rows of others, and will ask again.
        logctx.CTXLOG("Failed to get response from server for dynamic file callback");
        throwError(errorServerAborted, "Failed to get response from server for dynamic file callback");
    }
    const QuirnPacketHeader &queryHeader() const { return header; }

private:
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
};

class CAgentDynamicFileCache final : public CInterfaceOf<IAgentDynamicFileCache>
{
public:
    const IResolvedFile *lookupDynamicFile(const IQuirnContextLogger &logctx, const char *lfn,
                                           const CDateTime &cacheDate, unsigned checksum,
                                           const QuirnPacketHeader &header, bool isOpt, bool isLocal) override
    {
        REQUIRE(lfn);
        if (doTrace(traceQuirnFiles)) {
            StringBuffer packet;
            logctx.CTXLOG("lookupDynamicFile %s for packet %s", lfn, header.toString(packet).text());
        }
        if (!cacheDate.isNull())
            if (const IResolvedFile *known = find(lfn, cacheDate, checksum, header, isOpt, isLocal))
                return known;
        const DynamicFile made{fetch(logctx, lfn, header, isOpt, isLocal), header.channel, header.serverId, isOpt,
                               isLocal};
        if (!made.file->isSuperFile())
            add(made);
        return made.file.getLink();
    }
    void releaseAll() override
    {
        std::vector<DynamicFile> released; // outside the lock: the last release of a file takes others
        LockScope block(crit);
        released.swap(files);
    }

private:
    struct DynamicFile
    {
        Linked<const IResolvedFile> file;
        unsigned channel; // of those who asked
        ServerIdentifier server;
        bool isOpt;
        bool isLocal; // only the parts of that channel are known
    };

    static Linked<const IResolvedFile> fetch(const IQuirnContextLogger &logctx, const char *lfn,
                                             const QuirnPacketHeader &header, bool isOpt, bool isLocal)
    {
        FileCallback callback(logctx, lfn, header, isOpt, isLocal);
        MemoryBuffer &information = callback.ask();
        if (doTrace(traceQuirnFiles, traceDetailed)) {
            StringBuffer text;
            logctx.CTXLOG("Processing information from server in response to %s",
                          callback.queryHeader().toString(text).text());
        }
        return Linked<const IResolvedFile>(Owned<const IResolvedFile>(createResolvedFile(lfn, information)).get());
    }

    const IResolvedFile *find(const char *lfn, const CDateTime &date, unsigned checksum,
                              const QuirnPacketHeader &header, bool isOpt, bool isLocal);
    void add(const DynamicFile &made);

    CriticalSection crit;
    std::vector<DynamicFile> files; // those used last are in front
};

const IResolvedFile *CAgentDynamicFileCache::find(const char *lfn, const CDateTime &date, unsigned checksum,
                                                  const QuirnPacketHeader &header, bool isOpt, bool isLocal)
{
    std::vector<DynamicFile> stale; // released last, without the lock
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

} // namespace

// Lives until the process ends: its files may use much that is gone by then.
IAgentDynamicFileCache *queryAgentDynamicFileCache()
{
    static CAgentDynamicFileCache &cache = *new CAgentDynamicFileCache;
    return &cache;
}

void releaseAgentDynamicFileCache() { queryAgentDynamicFileCache()->releaseAll(); }
