#include "platform/securesocket/securesocket.h"
#include "platform/tree/config.h"
#include "tests/kznprotocol/support.h"
#include "tests/securesocket/certificates.h"

using namespace std::string_literals;

TEST_F(ListenerTest, TlsClientsAreServedAndOthersClosed)
{
    std::string directory = testing::TempDir() + "protocolXXXXXX";
    ASSERT_TRUE(mkdtemp(directory.data()));
    Certificate certificate("server", "IP:127.0.0.1", nullptr);
    certificate.write(directory + "/cert");
    certificate.writeKey(directory + "/key");
    Owned<ISyncedPropertyTree> config(createSyncedPropertyTree(
        createSecureSocketConfig((directory + "/cert").c_str(), (directory + "/key").c_str(), nullptr, false)));
    serve({}, 10, "ssl", config.get());

    std::string request = block("<foo format='ascii'><x>1</x></foo>"), answer = block("[Out]\n1\n") + "\0\0\0\0"s;
    EXPECT_NE(ask(request), answer); // in the clear

    Owned<IPropertyTree> clientConfig(createSecureSocketConfig(nullptr, nullptr, nullptr, true));
    clientConfig->writeText("verify/ca_certificates/@path", (directory + "/cert").c_str());
    Owned<ITlsSocket> client(Owned<ITlsContext>(createTlsClientContext(clientConfig.get()))->wrap(connect()));
    ASSERT_GE(client->handshakeAsClient("127.0.0.1", true), 0);
    say(*client, request);
    EXPECT_EQ(hearAll(*client), answer);
    std::filesystem::remove_all(directory);
}
