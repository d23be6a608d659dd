#include "platform/web/safesocket.h"
#include "platform/core/atend.h"
#include "platform/core/caught.h"
#include "platform/core/clock.h"
#include "platform/observe/log.h"
#include "platform/observe/statistics.h"
#include "platform/tree/xml.h"
#include "platform/web/httpreply.h"
#include "platform/web/httprequest.h"
#include "platform/web/socketinput.h"

#include <exception>
#include <poll.h>
#include <sys/socket.h>

static constexpr unsigned maxTextBlock = 65536;
static constexpr unsigned largestBlock =
    0x3FFFFFFF; // a larger length could look like the first letters of an HTTP request
static constexpr uint32_t specialBlock = 0x80000000;
static constexpr unsigned restOfRequestMs = 30000;
static constexpr unsigned lookEveryMs = 50; // while a client is waited for to read on
static constexpr std::string_view heartbeat("\x80\0\0\1H", 5), interimReply("HTTP/1.1 100 Continue\r\n\r\n");

namespace {
class BadRequestException : public CInterfaceOf<ISocketException>
{
public:
    explicit BadRequestException(const char *reason) : text("Bad request: ") { text.append(reason); }
    int errorCode() const override { return errorBadRequest; }
    StringBuffer &errorMessage(StringBuffer &out) const override { return out.append(text); }
    MessageAudience errorAudience() const override { return MSGAUD_user; }

private:
    StringBuffer text;
};

/// Whoever continues an unfinished request reads the head again, so this must not use readPieces.
uint32_t readBlockHead(SocketInput &input)
{
    uint32_t head;
    memcpy(&head, input.peek(sizeof(head)), sizeof(head));
    input.skip(sizeof(head));
    return __builtin_bswap32(head);
}
} // namespace

SafeSocket::SafeSocket(ISocket *taken, KnownFields *known)
    : socket(taken), input(new SocketInput(*taken)), reply(new HttpReply), knownFields(known ? *known : ownFields)
{
    body.client = keyOfClient(*taken);
    body.place = &place;
}

SafeSocket::~SafeSocket() = default;

uint64_t SafeSocket::getStatistic(StatisticKind kind) const
{
    switch (kind) {
    case StTimeSocketReadIO:
        return input->readNs();
    case StSizeSocketRead:
        return input->bytesRead();
    case StNumSocketReads:
        return input->numReads();
    case StTimeSocketWriteIO:
        return writeNs;
    case StSizeSocketWrite:
        return sentBytes;
    case StNumSocketWrites:
        return writes;
    default:
        return 0;
    }
}

uint64_t SafeSocket::waitedForPeerNs() const
{
    const uint64_t since = input->waitingSince;
    return since ? nsTick() - since + 1 : 0;
}

bool SafeSocket::hasInput()
{
    try {
        return input->hasRest() || socket->waitReadable(0);
    } catch (ISocketException *e) {
        e->Release();
        return true; // the connection has ended
    }
}

// ---- Requests --------------------------------------------------------------------------------------------------

bool SafeSocket::readBlocktms(StringBuffer &text, unsigned waitMs, HttpHelper *http, bool &continuationNeeded,
                              bool &isStatus, unsigned maxBlockSize)
{
    {
        LockScope block(crit);
        flush();
        sendKeptText();
        reply->reset();
        textSource = nullptr;
        for (OwnCount *count : {&sentBytes, &writes, &writeNs})
            *count = 0;
    }
    place.takeBack();
    text.clear();
    if (!body.hasBegun) {
        body.text.clear();
        body.room.set(0);
    }
    continuationNeeded = isStatus = false;
    input->resetStatistics();
    maxBlockSize = longestBlock = std::min(maxBlockSize, largestBlock);

    // Some clients send an empty line after the body of a POST. It is not skipped if its bytes could be the length of a
    // valid block.
    constexpr unsigned emptyLine = 0x0D0A0000, mostEmptyLines = 2;
    for (unsigned skipped = 0;; ++skipped) {
        if (!input->waitForMessage(waitMs, restOfRequestMs))
            return false;
        if (memcmp(input->peek(2), "\r\n", 2) != 0 || maxBlockSize >= emptyLine || skipped == mostEmptyLines)
            break;
        input->skip(2);
        input->resetStatistics(); // an empty line is not part of a request
    }
    const char *first = input->peek(4);
    auto isLetter = [](char c) { return c >= 'A' && c <= 'Z'; };
    if (isLetter(first[0]) && isLetter(first[1]) && isLetter(first[2]) && (isLetter(first[3]) || first[3] == ' ')) {
        readHttp(text, http, isStatus, maxBlockSize);
        return true;
    }
    if (const uint32_t head = readBlockHead(*input))
        readNative(head, text, continuationNeeded, maxBlockSize);
    else
        isStatus = true;
    return true;
}

void SafeSocket::setRestWait(unsigned ms) { input->keepBeginning(ms); }

bool SafeSocket::takeUnfinished(UnfinishedRequest &out)
{
    if (!input->takeUnfinished(body))
        return false;
    out = std::exchange(body, {});
    return true;
}

void SafeSocket::goOnWith(UnfinishedRequest &&begun)
{
    begun.client = body.client; // it is unknown if only the beginning of the next request has arrived
    begun.place = &place;
    body = std::move(begun);
    input->goOnWith(body);
}

void SafeSocket::readHttp(StringBuffer &text, HttpHelper *http, bool &isStatus, unsigned maxBlockSize)
{
    HttpRefusal refusal{"400 Bad Request"};
    try {
        if (http) {
            HttpRequestReader reader(*input, knownFields, *http, text, body, maxBlockSize);
            reader.readHead();
            if (reader.beginBody() && reader.expectsContinue() && !hasInput())
                send(interimReply.size(), interimReply.data());
            reader.readBody();
            isStatus = http->queryMethod() == HttpMethod::GET && http->queryPathNodes().empty();
            reply->begin(*http, body.client, place); // needs no lock, because no other thread uses this request yet
            skipped.store(strcmp(http->queryVersion(), "1.0") == 0 ? nullptr : &interimReply,
                          std::memory_order_relaxed);
            return;
        }
    } catch (const HttpRefusal &refused) {
        refusal = refused;
    }
    StringBuffer answer;
    appendDate(answer.append("HTTP/1.1 ").append(refusal.status));
    answer.append(refusal.field).append("Content-Length: 0\r\nConnection: close\r\n\r\n");
    sendLast(answer.length(), answer.text());
    throw new BadRequestException(refusal.status);
}

void SafeSocket::readNative(uint32_t head, StringBuffer &text, bool &continuationNeeded, unsigned maxBlockSize)
{
    uint32_t length = head & ~specialBlock;
    if (length > maxBlockSize)
        refuse("block is too long");
    if (head & specialBlock) {
        if (!length || input->readByte() != 'C')
            refuse("unknown kind of block");
        continuationNeeded = true;
        --length;
    }
    input->pass();
    body.begin(length);
    readRequestBody(*input, body);
    body.complete();
    std::swap(text, body.text);
    skipped.store(&heartbeat, std::memory_order_relaxed);
}

void SafeSocket::refuse(const char *reason)
{
    Owned<ISocketException> refusal(new BadRequestException(reason));
    StringBuffer message;
    refusal->errorMessage(message);
    sendLastError(errorBadRequest, message.text());
    throw refusal.detach();
}

static void appendErrorBlock(MemoryBuffer &out, int code, const char *message)
{
    StringBuffer element;
    appendExceptionElement(element, code, message);
    out.appendBigEndian(specialBlock | (element.length() + 1)).append('E');
    out.append(element.length(), static_cast<const void *>(element.text()));
}

/// Sends a native reply that has only this error.
void SafeSocket::sendLastError(int code, const char *message)
{
    MemoryBuffer answer;
    appendErrorBlock(answer, code, message);
    answer.appendBigEndian(0);
    sendLast(answer.length(), answer.toByteArray());
}

void SafeSocket::sendRefusal(const HttpHelper &http, const char *status, int code, const char *message)
{
    LockScope block(crit);
    reply->passThrough();
    try {
        const bool isHeadLost = body.numOthers; // on the disk, where only those of HTTP are long enough to wait
        if (!http.isHttp() && !isHeadLost)
            return sendLastError(code, message);
        char answer[400]; // there may be no memory for a buffer
        const int length = snprintf(answer, sizeof(answer),
                                    "HTTP/1.1 %s\r\nContent-Type: text/plain\r\nContent-Length: %zu\r\n"
                                    "Connection: close\r\n\r\n%s\n",
                                    status, strlen(message) + 1, message);
        sendLast(std::min(size_t(length), sizeof(answer) - 1), answer);
    } catch (...) {
        dropCaught();
    }
}

/// Sends a last message. The connection ends anyway, so it does not matter whether the message arrives.
void SafeSocket::sendLast(size_t length, const void *data)
{
    hasUnreadRequest = true;
    try {
        send(length, data);
    } catch (ISocketException *e) {
        e->Release();
    }
}

bool SafeSocket::endOutput()
{
    const int fd = socket->queryHandle();
    pollfd entry{fd, POLLIN, 0};
    if (fd < 0 || broken || !(hasUnreadRequest || input->hasRest() || poll(&entry, 1, 0) > 0))
        return false;
    body = {}; // the client may send its next request as soon as it sees the end
    ::shutdown(fd, SHUT_WR);
    return true;
}

bool SafeSocket::askClient(const char *id, uint64_t offset, unsigned waitMs, MemoryRoom &room, MemoryBuffer &block)
{
    LockScope question(askCrit);
    noteWaiting(true);
    const AtEnd answered([this] {
        input->waitingSince = 0;
        noteWaiting(false);
    });
    {
        LockScope sending(crit);
        if (reply->isActive())
            throwError(errorClientData, "Client cannot be asked for data");
        MemoryBuffer asked;
        unsigned idLength = unsigned(strlen(id)) + 1;
        asked.appendBigEndian(specialBlock | (9 + idLength)).append('D');
        asked.appendBigEndian(uint32_t(offset >> 32)).appendBigEndian(uint32_t(offset));
        asked.append(idLength, static_cast<const void *>(id));
        send(asked.length(), asked.toByteArray());
        if (unsent)
            sendAll();
    }
    input->waitingSince = nsTick();
    input->keepBeginning(WAIT_FOREVER); // this thread waits for the whole answer
    if (!input->waitForMessage(waitMs, waitMs == WAIT_FOREVER ? restOfRequestMs : waitMs))
        throw makeSocketError(SocketClosedByPeer, "Client closed the connection instead of sending data");
    const uint32_t head = readBlockHead(*input);
    if (!head)
        return false;
    const uint32_t size = head & ~specialBlock;
    const uint64_t most = requestMemory.isLittle(size) ? UINT64_MAX : requestMemory.queryLimitOfRuns();
    const bool isTooLong = size > longestBlock || !room.reserve(size, most);
    input->readPieces(size, [&](size_t piece, const byte *bytes) {
        if (!isTooLong)
            block.append(piece, bytes);
    });
    if (isTooLong)
        throwErrorf(errorClientData,
                    "The client has sent %u bytes at once, and there is no memory for so much: send less", size);
    if (block.length() < 10 || block.toByteArray()[0] != 'D' || !memchr(block.toByteArray() + 9, 0, block.length() - 9))
        throwError(errorClientData, "Malformed data block from client");
    return true;
}

// ---- Sending ---------------------------------------------------------------------------------------------------

/// Notes the time and the bytes. If `action` fails, only a part may have been sent, so nothing can follow.
template <class F> void SafeSocket::countSending(uint64_t length, F action)
{
    if (broken)
        throw makeSocketError(SocketBrokenPipe, "Connection was lost by an earlier write");
    const uint64_t begun = cycleCount();
    try {
        action();
    } catch (...) {
        broken = true;
        throw;
    }
    writeNs += cyclesToNs(cycleCount() - begun);
    sentBytes += length;
    writes += 1;
}

void SafeSocket::send(size_t length, const void *data)
{
    LockScope block(crit);
    countSending(length, [&]() NEEDS_LOCK(crit) {
        // If there was no memory to keep a long reply, `unsent` is empty, and the error that follows needs none.
        const size_t sent = unsent && !unsent->isEmpty() ? 0 : socket->writeSome(size32_t(length), data);
        if (sent == length)
            return;
        std::vector<ReplyPart> rest;
        rest.emplace_back(StringBuffer(length - sent, static_cast<const char *>(data) + sent), body.client);
        keep(std::move(rest));
    });
    if (unsent)
        sendKept();
}

/// Keeps all of the parts, or none if there is no memory.
void SafeSocket::keep(std::vector<ReplyPart> &&parts)
{
    if (!unsent)
        unsent = std::make_unique<UnsentReply>(*socket);
    isBehind = true;
    unsent->add(std::move(parts));
}

/// Returns false if the client takes nothing for `ms` and there is data left.
bool SafeSocket::sendUnsent(unsigned ms)
{
    try {
        if (!unsent->send(ms))
            return false;
    } catch (...) {
        broken = true;
        throw;
    }
    endUnsent();
    return true;
}

void SafeSocket::endUnsent()
{
    unsent.reset();
    isBehind = false;
}

/// Sends what there is. For a server, the rest waits.
void SafeSocket::sendKept()
{
    if (!sendUnsent(0) && !isServer)
        sendAll();
}

void SafeSocket::sendAll()
{
    constexpr uint64_t longestSilenceNs = 300 * 1000000000ull;
    while (!sendUnsent(lookEveryMs)) {
        input->waitingSince = nsTick() - unsent->silentNs();
        if (unsent->silentNs() < longestSilenceNs)
            continue;
        broken = true;
        throw makeSocketError(SocketTimeout, "The client does not read its reply");
    }
}

/// A run should end soon, because it holds a thread, memory and files. So it only waits for its client if there is no
/// room for the reply.
void SafeSocket::waitForRoom()
{
    if (unsent->findRoom(place))
        return;
    noteWaiting(true);
    const AtEnd end([this] { noteWaiting(false); });
    while (!sendUnsent(lookEveryMs) && !unsent->findRoom(place)) {
    }
}

bool SafeSocket::sendRest(unsigned ms)
{
    if (!isBehind)
        return true;
    if (!crit.tryEnter())
        return false; // another thread is sending
    const AtEnd leave([this]() UNCHECKED_LOCKS { crit.leave(); });
    return !unsent || sendUnsent(ms);
}

std::unique_ptr<UnsentReply> SafeSocket::takeUnsent(UnfinishedRequest &next)
{
    LockScope block(crit);
    if (broken)
        endUnsent();
    if (unsent && !next.numOthers) { // otherwise the next request has begun, and waits for "100 Continue"
        next.client = body.client;
        next.addOthers(input->takeRest());
        next.pause();
    }
    return std::move(unsent);
}

/// Sends the head together with the first data.
void SafeSocket::sendBlock(const MemoryBuffer &head, unsigned length, const void *data)
{
    LockScope block(crit);
    MemoryBuffer first;
    unsigned together = std::min(length, maxTextBlock);
    first.ensureCapacity(head.length() + together);
    first.append(head.length(), head.toByteArray()).append(together, data);
    send(first.length(), first.toByteArray());
    if (length > together)
        send(length - together, static_cast<const byte *>(data) + together);
    if (unsent)
        waitForRoom();
}

void SafeSocket::sendTextBlocks(unsigned length, const void *text)
{
    while (length) {
        unsigned piece = std::min(length, maxTextBlock);
        MemoryBuffer head;
        head.appendBigEndian(piece);
        sendBlock(head, piece, text);
        text = static_cast<const byte *>(text) + piece;
        length -= piece;
    }
}

void SafeSocket::sendKeptText()
{
    if (!keptText.length())
        return;
    MemoryBuffer kept;
    kept.swap(keptText);
    sendTextBlocks(kept.length(), kept.toByteArray());
}

void SafeSocket::write(const void *data, unsigned length)
{
    LockScope block(crit);
    if (reply->isActive()) {
        reply->append(length, data);
        return;
    }
    sendKeptText();
    send(length, data);
}

bool SafeSocket::sendText(const void *source, unsigned length, const void *text, bool last)
{
    LockScope block(crit);
    if (textSource && textSource != source) {
        if (last)
            keptText.append(length, text);
        return last;
    }
    textSource = last ? nullptr : source;
    sendTextBlocks(length, text);
    if (last)
        sendKeptText();
    return true;
}

void SafeSocket::sendResult(unsigned sequence, const char *name, unsigned length, const void *data)
{
    unsigned nameLength = name ? unsigned(strlen(name)) : 0;
    uint64_t total = 6ull + nameLength + length;
    if (total >= specialBlock)
        throwErrorf(errorBadRequest, "A piece of %llu bytes is too long for a result", (unsigned long long)length);
    MemoryBuffer head;
    head.appendBigEndian(specialBlock | uint32_t(total)).append('R').appendBigEndian(sequence).append(name);
    sendBlock(head, length, data);
}

void SafeSocket::sendException(int code, const char *message, const IContextLogger &logger)
{
    MemoryBuffer error;
    appendErrorBlock(error, code, message);
    LockScope block(crit);
    try {
        sendKeptText();
        textSource = nullptr;
        send(error.length(), error.toByteArray());
    } catch (IException *e) {
        Owned<IException> caught(e);
        StringBuffer text;
        logger.CTXLOG("Could not send an error to the client: %s", describeError(e, text).text());
    }
}

void SafeSocket::sendHeartBeat(const IContextLogger &logger)
{
    if (!crit.tryEnter())
        return; // another thread is sending
    const AtEnd leave([this]() UNCHECKED_LOCKS { crit.leave(); });
    if (reply->isActive() || broken || unsent)
        return;
    pollfd entry{socket->queryHandle(), POLLOUT, 0};
    if (poll(&entry, 1, 0) != 1 || !(entry.revents & POLLOUT))
        return;
    try {
        send(heartbeat.size(), heartbeat.data());
    } catch (IException *e) {
        Owned<IException> caught(e);
        StringBuffer text;
        logger.CTXLOG("Could not send a heartbeat: %s", describeError(e, text).text());
    }
}

/// If a client has closed its sending side, it has left, or it waits for its reply. If it has left, its system refuses
/// whatever comes. So this sends once what the client would skip. Clients that use HTTP 1.0 skip nothing, so they count
/// as waiting.
bool SafeSocket::checkConnection()
{
    pollfd entry{socket->queryHandle(), POLLRDHUP, 0};
    if (broken || entry.fd < 0 || (poll(&entry, 1, 0) > 0 && entry.revents != POLLRDHUP))
        return false;
    if (!entry.revents || !crit.tryEnter())
        return true;
    const AtEnd leave([this]() UNCHECKED_LOCKS { crit.leave(); });
    const std::string_view *const sent = unsent ? nullptr : skipped.exchange(nullptr);
    try {
        return !sent || socket->writeSome(size32_t(sent->size()), sent->data()) == sent->size();
    } catch (ISocketException *e) {
        e->Release();
        return false;
    }
}

// ---- HTTP replies ----------------------------------------------------------------------------------------------

void SafeSocket::flush()
{
    LockScope block(crit);
    if (!reply->isActive())
        return;
    skipped.store(nullptr, std::memory_order_relaxed);
    StringBuffer first;
    const uint64_t length = reply->end(first);
    if (length <= maxTextBlock) {
        reply->appendTo(first);
        return send(first.length(), first.text());
    }
    keep(reply->takeParts(std::move(first))); // without a copy
    countSending(length, [] {});
    sendKept();
    if (unsent)
        unsent->findRoom(place);
}

void SafeSocket::sendHttpException(const HttpHelper &http, IException *e, const char *queryName, const char *status,
                                   int member)
{
    LockScope block(crit);
    if (!reply->isActive())
        return; // the reply was already sent, or is not an HTTP reply
    if (!reply->hasMode())
        reply->setMode(queryName, false, http);
    reply->fail(e, status, member);
}

ReplyMemberScope::ReplyMemberScope(SafeSocket &socket, TextMarkupFormat markup)
    : block(socket.queryCrit()), reply(socket.queryReply()), exceptions(std::uncaught_exceptions()),
      text(reply.startMember(markup))
{
}

ReplyMemberScope::~ReplyMemberScope() { reply.endMember(std::uncaught_exceptions() == exceptions); }

// ---- The client's side -----------------------------------------------------------------------------------------

bool SafeSocket::readReplyBlock(NativeReplyBlock &block, unsigned waitMs, unsigned maxBlockSize)
{
    input->setReadsAhead(false);
    for (;;) {
        if (!input->waitForMessage(waitMs, waitMs))
            throw makeSocketError(SocketClosedByPeer, "Connection was closed in the middle of a reply");
        const uint32_t head = readBlockHead(*input);
        if (!head)
            return false;
        uint32_t length = head & ~specialBlock;
        if (length > maxBlockSize)
            throw new BadRequestException("reply block is too long");
        block.kind = 'T';
        block.sequence = 0;
        block.name.clear();
        block.data.clear();
        if (head & specialBlock) {
            if (!length--)
                throw new BadRequestException("reply block without a kind");
            block.kind = char(input->readByte());
        }
        input->readPieces(length, [&](size_t piece, const byte *data) { block.data.append(piece, data); });
        if (block.kind == 'H')
            continue;
        if (block.kind == 'R') {
            const char *name;
            block.sequence = block.data.readBigEndian();
            block.data.read(name);
            block.name.set(name);
            MemoryBuffer rest(block.data.remaining(), block.data.current());
            block.data.swap(rest);
        }
        return true;
    }
}

bool SafeSocket::readBlocktms(StringBuffer &text, unsigned waitMs, unsigned maxBlockSize)
{
    NativeReplyBlock block;
    if (!readReplyBlock(block, waitMs, maxBlockSize))
        return false;
    auto data = reinterpret_cast<const char *>(block.data.toByteArray());
    if (block.kind == 'T') {
        text.append(block.data.length(), data);
        return true;
    }
    if (block.kind != 'E')
        throw new BadRequestException("unexpected kind of reply block");
    Owned<IPropertyTree> error(createPTreeFromXMLString(block.data.length(), data, ipt_none, ptr_none));
    const char *message = error->queryText("Message");
    throw makeError(MSGAUD_user, error->readInt("Code"), message ? message : "");
}
