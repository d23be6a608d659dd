#include "kzn/kznfile/dynamicfiles.h"
#include "kzn/kzn/errors.h"

#include "kzn/kzn/packetheader.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/createresolvedfile.h"
#include "kzn/kznfile/filecache.h"
#include "platform/core/buffer.h"
#include "platform/core/clock.h"
#include "platform/io/compress.h"
#include "platform/observe/contextlogger.h"
#include "platform/threads/lock.h"
#include "platform/udp/messagepacker.h"
#include "platform/udp/transport.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <vector>

// Takes the place of the file's kind, with which the description begins.
constexpr byte packedInformation = 0xff;

void packFileInformation(MemoryBuffer &information)
{
    constexpr unsigned fitsAnyDatagram = 32768;
    if (information.length() <= fitsAnyDatagram)
        return;
    MemoryBuffer packed;
    packed.append(packedInformation);
    compressToBuffer(packed, information.length(), information.toByteArray(), COMPRESS_METHOD_LZ4);
    information.swap(packed);
}

static void unpackFileInformation(MemoryBuffer &information, MemoryBuffer &unpacked)
{
    if (!information.remaining() || information.peek<byte>() != packedInformation)
        return;
    information.skip(1);
    decompressToBuffer(unpacked, information);
}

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
        const bool isContinued = header.continueSequence & ~CONTINUE_SEQUENCE_SKIPTO;
        if (isContinued)
            if (const IResolvedFile *known = findOfRequest(lfn, header, isLocal))
                return known;
        if (!cacheDate.isNull())
            if (const IResolvedFile *known = find(lfn, cacheDate, checksum, header, isOpt, isLocal))
                return known;
        const DynamicFile made{fetch(logctx, lfn, header, isOpt, isLocal), header.channel, header.serverId, isOpt,
                               isLocal};
        if (!made.file->isSuperFile())
            add(made);
        noteRequest(made, header.uid);
        return made.file.getLink();
    }
    void releaseAll() override
    {
        std::vector<DynamicFile> released; // outside the lock: the last release of a file takes others
        std::deque<RequestsFile> releasedToo;
        LockScope block(crit);
        released.swap(files);
        releasedToo.swap(ofRequests);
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
    /// What a request reads, its continuations read, too: they need not ask again, whatever the file's date says.
    struct RequestsFile
    {
        DynamicFile found;
        ruid_t uid;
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
        MemoryBuffer unpacked;
        unpackFileInformation(information, unpacked);
        MemoryBuffer &plain = unpacked.length() ? unpacked : information;
        return Linked<const IResolvedFile>(Owned<const IResolvedFile>(createResolvedFile(lfn, plain)).get());
    }

    const IResolvedFile *find(const char *lfn, const CDateTime &date, unsigned checksum,
                              const QuirnPacketHeader &header, bool isOpt, bool isLocal);
    void add(const DynamicFile &made);
    const IResolvedFile *findOfRequest(const char *lfn, const QuirnPacketHeader &header, bool isLocal);
    void noteRequest(const DynamicFile &made, ruid_t uid);

    CriticalSection crit;
    std::deque<RequestsFile> ofRequests; // the latest ones
    std::vector<DynamicFile> files;      // those used last are in front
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

const IResolvedFile *CAgentDynamicFileCache::findOfRequest(const char *lfn, const QuirnPacketHeader &header,
                                                           bool isLocal)
{
    LockScope block(crit);
    for (const auto &[found, uid] : ofRequests)
        if (uid == header.uid && found.server == header.serverId && found.channel == header.channel &&
            found.isLocal == isLocal && equalNoCase(found.file->queryFileName(), lfn))
            return found.file.getLink();
    return nullptr;
}

void CAgentDynamicFileCache::noteRequest(const DynamicFile &made, ruid_t uid)
{
    constexpr size_t most = 100;
    std::vector<RequestsFile> dropped;
    LockScope block(crit);
    for (; ofRequests.size() >= most; ofRequests.pop_back())
        dropped.push_back(std::move(ofRequests.back()));
    ofRequests.push_front({made, uid});
}

} // namespace

// Lives until the process ends: its files may use much that is gone by then.
IAgentDynamicFileCache *queryAgentDynamicFileCache()
{
    static CAgentDynamicFileCache &cache = *new CAgentDynamicFileCache;
    return &cache;
}

void releaseAgentDynamicFileCache() { queryAgentDynamicFileCache()->releaseAll(); }
