// All that a client sends on one connection: HTTP and native blocks, and the requests inside them.

#include "kzn/kznprotocol/queryname.h"
#include "kzn/kznprotocol/requesttree.h"
#include "platform/web/safesocket.h"
#include "tests/fuzz/fuzz.h"

#include <algorithm>

namespace {

// Plays the peer: hands out the given bytes in order and drops what is written to it. The bytes
// are only viewed, so they must outlive the socket.
class SocketOverBytes final : public CInterfaceOf<ISocket>
{
public:
    explicit SocketOverBytes(std::string_view left, size_t atOnce = SIZE_MAX, bool hasPauses = false)
        : left(left), atOnce(atOnce), hasPauses(hasPauses)
    {
    }
    size32_t read(size32_t least, size32_t most, void *data, unsigned) override
    {
        // With pauses, calls alternate: the first times out, the second reads, and so on. A
        // timeout takes no bytes, so nothing is lost by it.
        if (hasPauses && (isPausing = !isPausing))
            throw makeSocketError(SocketTimeout, "silent");
        if (left.size() < least)
            throw makeSocketError(SocketClosedByPeer, "closed");
        // Gives atOnce bytes, but no fewer than least and no more than most or what is left. With
        // atOnce 3, a call for 1 to 100 bytes gets 3 and one for 5 to 100 gets 5.
        size_t taken = left.copy(static_cast<char *>(data), std::min<size_t>(most, std::max<size_t>(least, atOnce)));
        left.remove_prefix(taken);
        return size32_t(taken);
    }
    void write(size32_t, const void *, unsigned) override {}
    size32_t writeSome(size32_t length, const void *) override { return length; }
    bool waitReadable(unsigned) override { return true; }
    void getPeer(SocketEndpoint &) const override {}
    void getLocal(SocketEndpoint &) const override {}
    void keepAlive() override {}
    void shutdown() noexcept override {}
    void close() noexcept override {}
    int queryHandle() const override { return -1; }

private:
    std::string_view left;
    const size_t atOnce; // at most
    const bool hasPauses;
    bool isPausing = false;
};

/// Whoever falls silent meets another reader each time. False: it has failed in another way.
bool goOnElsewhere(Owned<SafeSocket> &client, const ISocketException &failure)
{
    UnfinishedRequest unfinished;
    if (client->takeUnfinished(unfinished)) {
        // The new reader shares the old socket, which remembers how far it has been read. The
        // extra link keeps that socket alive when take releases the old reader.
        client.take(new SafeSocket(linked(client->querySocket())));
        client->goOnWith(std::move(unfinished));
    }
    return failure.errorCode() == SocketTimeout;
}

// Takes a request from its text to the form that is shown: find the name, build the tree with it,
// split an array into its members, then write the tree out. Any step may throw, which readAll
// notes as a refusal.
std::string readRequest(HttpHelper &http, const StringBuffer &text)
{
    RequestName name;
    findQueryName(text, http.requestMarkup(), http, name);
    Owned<IPropertyTree> tree =
        createQueryPTree(http, text, ipt_caseInsensitive | ipt_fast, ptr_ignoreWhiteSpace, name.name.text());
    RequestIdentity identity(*tree, name.isRequestArray);
    IArrayOf<IPropertyTree> members;
    if (name.isRequestArray)
        splitRequest(*tree, name.name.text(), members);
    // For a request that is no array, members is empty and this does nothing.
    for (unsigned i = 0; i < members.length(); ++i)
        createMember(*tree, name.name.text(), members, i);
    SanitizedText shown;
    shown.set(tree.get(), identity.isBlind);
    return shown.text();
}

/// All requests of the connection, one a line.
std::string readAll(std::string_view bytes, size_t atOnce, bool hasPauses = false)
{
    constexpr unsigned maxRequest = 100000;
    std::string found;
    Owned<SafeSocket> client(new SafeSocket(new SocketOverBytes(bytes, atOnce, hasPauses)));
    // A failure ends the connection here, but what was found before it is kept and compared as
    // well.
    reads([&] {
        for (;;) {
            HttpHelper http;
            StringBuffer text;
            bool more, isStatus;
            // Set anew in each round, as the client may have been replaced after a pause.
            client->setRestWait(0);
            try {
                if (!client->readBlocktms(text, 0, &http, more, isStatus, maxRequest))
                    break;
            } catch (ISocketException *e) {
                if (!goOnElsewhere(client, *e))
                    throw;
                e->Release();
                // Leaves no trace of the pause in the result. The next round starts with an empty
                // text and helper, so the unfinished request has to carry over all that was
                // already read.
                continue;
            }
            // The larger of 100000 and 65536, so 100000 with the present limit.
            MUST_HOLD(text.length() <= std::max<size_t>(maxRequest, 0x10000));
            found.append(isStatus ? "status" : "").append(text.text(), text.length()).append("\n");
            // A refused request does not end the connection; the reading goes on with the next
            // one.
            if (!isStatus && !reads([&] { found += readRequest(http, text); }))
                found += "refused";
            found += '\n';
        }
    });
    return found;
}

} // namespace

int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    constexpr unsigned maxRequest = 100000;
    // Whether they come at once or little by little.
    const std::string_view bytes = asText(data, size);
    const std::string all = readAll(bytes, SIZE_MAX);
    // Between 1 and 7 bytes at once, depending on the size: an input of 20 bytes is read by 7.
    MUST_HOLD(readAll(bytes, size % 7 + 1) == all);
    if (bytes.find("\r\n\r\n\r\n") == bytes.npos) // behind a pause empty lines are counted anew
        MUST_HOLD(readAll(bytes, size % 50 + 1, true) == all);

    // The same bytes as a reply, and as the answer to a question.
    Owned<SafeSocket> server(new SafeSocket(new SocketOverBytes(asText(data, size))));
    // Nothing to compare here: the reading has only to come to an end, by false or by an
    // exception.
    reads([&] {
        NativeReplyBlock block;
        while (server->readReplyBlock(block, 0, maxRequest)) {
        }
    });
    // Needs a socket of its own, since reading uses up the view of the one before.
    Owned<SafeSocket> asked(new SafeSocket(new SocketOverBytes(asText(data, size))));
    MemoryRoom room(requestMemory);
    MemoryBuffer answer;
    reads([&] { asked->askClient("id", 0, 1000, room, answer); });
    return 0;
}
