/*
 * Checks request numbers and error reports without starting a node: how numbers go on after a
 * restart, how an agent's reply turns into an exception, and what fatal errors and unimplemented
 * code say. Reply stands in for the agent's message, so throwRemoteException reads a given text
 * through the cursor interface.
 */
#include "kzn/kzn/passing.h"
#include "kzn/kzn/requestids.h"
#include "kzn/kzn/signals.h"
#include "platform/core/text.h"
#include "platform/rowmem/rowmem.h"
#include "platform/udp/messagecursor.h"

#include <cstring>
#include <gtest/gtest.h>

TEST(RequestIds, CountOnFromTheRestart)
{
    setStartRuid(0);
    EXPECT_EQ(getNextRuid(), 3u);
    EXPECT_EQ(getNextRuid(), 4u);
    EXPECT_EQ(getNextInstanceId(), 1u);
    setStartRuid(3);
    // The restart count fills the upper 16 bits, so 3 gives 3 * 65536 + 1 = 196609. Instances go
    // in steps of 10000, hence 30001.
    EXPECT_EQ(getNextRuid(), 196609u);
    EXPECT_EQ(getNextInstanceId(), 30001u);
}

TEST(RequestIds, NeverTheReservedOnes)
{
    setStartRuid(0xffff);
    // These 65535 calls use up 0xffff0001 to 0xffffffff. The next number would wrap to 0, and has
    // to be 3 instead.
    for (unsigned i = 1; i < 0x10000; i++)
        getNextRuid();
    EXPECT_EQ(getNextRuid(), 3u);
    // The counter is shared by the process, so later tests get it back at its beginning.
    setStartRuid(0);
}

namespace {

/// A reply of one block, or of none.
class Reply : public CInterfaceOf<IMessageUnpackCursor>
{
public:
    // A null text means a reply without a block, which differs from a block of length 0.
    explicit Reply(const char *text) : text(text), length(text ? RecordLengthType(strlen(text)) : 0) {}
    bool atEOF() const override { return !text; }
    bool isSerialized() const override { return true; }
    const RecordLengthType *getNextLength() override { return text ? &length : nullptr; }
    const void *getNext(int size) override
    {
        void *row = rows->allocate(size32_t(size), 0);
        // Copies no terminating zero, so the reader has to go by the length.
        return memcpy(row, text, size_t(size));
    }

private:
    const char *const text;
    const RecordLengthType length;
    Owned<quirnmem::IRowManager> rows{quirnmem::createRowManager()};
};

} // namespace

TEST(RemoteExceptions, AreThrownAsTheAgentReportedThem)
{
    struct Case
    {
        const char *reply;
        int code;
        const char *message;
    };
    // The three replies are complete, without a message, and cut off. Where no message can be
    // read, the whole reply becomes the message; where the XML is broken, the code is 0. The %s
    // must come through unformatted.
    for (const Case &c :
         {Case{"<Exception><Code>1301</Code><Message>100%s &lt;bad&gt;</Message></Exception>", 1301, "100%s <bad>"},
          Case{"<Exception><Code>7</Code></Exception>", 7, "<Exception><Code>7</Code></Exception>"},
          Case{"<Exception><Code>7</Co", 0, "<Exception><Code>7</Co"}}) {
        Owned<Reply> reply(new Reply(c.reply));
        try {
            throwRemoteException(*reply);
        } catch (IException *e) {
            Owned<IException> caught(e);
            StringBuffer text;
            EXPECT_EQ(e->errorCode(), c.code);
            EXPECT_STREQ(e->errorMessage(text).text(), c.message);
        }
    }
    for (const bool isUser : {false, true}) { // a query's own failure may have any code
        Owned<Reply> reply(new Reply("<Exception><Code>1406</Code><Message>none</Message></Exception>"));
        try {
            throwRemoteException(*reply, isUser);
        } catch (IException *e) {
            EXPECT_EQ(mayPass(*Owned<IException>(e)), !isUser);
        }
    }
    Owned<Reply> empty(new Reply(nullptr));
    try {
        throwRemoteException(*empty);
    } catch (IException *e) {
        Owned<IException> caught(e);
        EXPECT_EQ(e->errorCode(), errorInternal);
    }
}

TEST(FatalErrorDeathTest, IsLoggedAndEndsTheProcess)
{
    EXPECT_EXIT(FatalError("no %s left", "disk"), testing::ExitedWithCode(1), "Fatal error: 1413: no disk left");
}

TEST(Unimplemented, NamesItsPlace)
{
    try {
        // Of the path only the file name is to remain.
        doUNIMPLEMENTED(42, "/build/kzn/sort.cpp");
    } catch (IException *e) {
        Owned<IException> caught(e);
        StringBuffer text;
        EXPECT_EQ(e->errorCode(), 1417);
        EXPECT_STREQ(e->errorMessage(text).text(), "UNIMPLEMENTED at sort.cpp:42");
    }
}
