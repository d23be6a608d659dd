#include "kzn/kzn/requestids.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "platform/core/hash.h"
#include "platform/rowmem/row.h"
#include "platform/tree/xml.h"
#include "platform/udp/messagecursor.h"

#include <atomic>
#include <cstring>
#include <string>

static std::atomic<uint32_t> nextRuid{0}, nextInstanceId{0};

uint32_t getNextRuid()
{
    uint32_t id;
    do
        id = ++nextRuid;
    while (id <= 2); // after 2^32 requests, the numbers start over
    return id;
}

uint32_t getNextInstanceId() { return ++nextInstanceId; }

void setStartRuid(unsigned restarts)
{
    nextRuid = restarts << 16;
    nextInstanceId = restarts * 10000;
}

void moveRuidToRandomPlace()
{
    uint32_t random;
    secureRandom(sizeof(random), &random);
    nextRuid = random;
}

/// The reply is "<Exception><Code>1301</Code><Message>...</Message></Exception>" after its length. If it has another
/// form, the whole text is shown.
void throwRemoteException(IMessageUnpackCursor &reply, bool isUser)
{
    const RecordLengthType *prefix = reply.getNextLength();
    if (!prefix)
        throwInternalError();
    RecordLengthType length;
    memcpy(&length, prefix, sizeof(length));
    quirnmem::OwnedRow block(reply.getNext(int(length)));
    REQUIRE(block);
    const char *start = static_cast<const char *>(block.get());
    std::string text(start, strnlen(start, length));

    Owned<IPropertyTree> failure(tryPTreeFromXMLString(size32_t(text.size()), text.c_str()));
    const char *message = failure ? failure->queryText("Message") : nullptr;
    if (!message)
        message = text.c_str();
    const int code = failure ? failure->readInt("Code") : 0;
    if (isUser)
        throw makeUserError(code, message);
    // The query that the client named exists, but agents lack it. This is for the operator to solve.
    throwError(code == errorUnknownQuery ? MSGAUD_operator : MSGAUD_none, code, message);
}
