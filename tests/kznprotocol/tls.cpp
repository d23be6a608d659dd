/*
 * The test runs the listener with TLS on a certificate made on the spot. A request in the clear
 * must not get the expected answer, while the same request over a verified connection must. A
 * second connection reads a large response in slow pieces, and a third never speaks while the
 * listener is stopped.
 */
#include "platform/securesocket/securesocket.h"
#include "platform/tree/config.h"
#include "tests/kznprotocol/support.h"

#include <cstdlib>
#include <filesystem>

using namespace std::string_literals;

TEST_F(ListenerTest, TlsClientsAreServedAndOthersClosed)
{
    // mkdtemp overwrites the six X in place, so from then on this string names the real directory.
    std::string directory = testing::TempDir() + "protocolXXXXXX";
    ASSERT_TRUE(mkdtemp(directory.data()));
    std::string make = "cd " + directory +
                       " && openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout key -out cert "
                       "-days 1 -subj /CN=server -addext subjectAltName=IP:127.0.0.1 2>/dev/null";
    ASSERT_EQ(system(make.c_str()), 0);
    Owned<ISyncedPropertyTree> config(createSyncedPropertyTree(
        createSecureSocketConfig((directory + "/cert").c_str(), (directory + "/key").c_str(), nullptr, false)));
    serve({}, 10, "ssl", config.get());

    // The answer ends in four zero bytes. The s suffix keeps them, as a plain literal would end at
    // the first.
    std::string request = block("<foo format='ascii'><x>1</x></foo>"), answer = block("[Out]\n1\n") + "\0\0\0\0"s;
    EXPECT_NE(ask(request), answer); // in the clear

    Owned<IPropertyTree> clientConfig(createSecureSocketConfig(nullptr, nullptr, nullptr, true));
    clientConfig->writeText("verify/ca_certificates/@path", (directory + "/cert").c_str());
    Owned<ITlsSocket> client(Owned<ITlsContext>(createTlsClientContext(clientConfig.get()))->wrap(connect()));
    ASSERT_GE(client->handshakeAsClient("127.0.0.1", true), 0);
    say(*client, request);
    EXPECT_EQ(hearAll(*client), answer);

    client.take(Owned<ITlsContext>(createTlsClientContext(clientConfig.get()))->wrap(connect()));
    ASSERT_GE(client->handshakeAsClient("127.0.0.1", true), 0);
    say(*client, post("/any", "text/xml", "<foo><rows>100000</rows><x>1</x></foo>"));
    std::string slowly = hear(*client, 1);
    for (int i = 0; i < 10; i++) { // the server's writes are cut anywhere
        sleepMs(30);
        // A row is 21 bytes, so the rows alone take 2,100,000. The reads up to here ask for 1 + 10
        // * 100001 = 1,000,011, which leaves more than half to hearAll.
        slowly += hear(*client, 100001);
    }
    slowly += hearAll(*client);
    // The 4 steps over the blank line that ends the headers, so the size less head is the length
    // of the body.
    const size_t head = slowly.find("\r\n\r\n") + 4;
    std::string rows = "<Dataset name=\"Out\">\n";
    for (int i = 0; i < 100000; i++)
        rows += " <Row><x>1</x></Row>\n";
    EXPECT_NE(slowly.find(rows + "</Dataset>"), std::string::npos) << slowly.size();
    EXPECT_NE(slowly.find("Content-Length: " + std::to_string(slowly.size() - head)), std::string::npos);

    Owned<ISocket> silent(connect());
    sleepMs(50); // its worker waits for the handshake
    // The silent connection stays open while the listener stops, so a worker stuck in its
    // handshake must not hold up stop for 4 seconds.
    ElapsedTimer stopping;
    EXPECT_TRUE(listener->stop());
    EXPECT_LT(stopping.elapsedMs(), 4000u);
    std::filesystem::remove_all(directory);
}
