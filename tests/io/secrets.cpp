/*
 * Tests authenticated AES sealing, text encryption, secret files and the key for UDP packets. The
 * encryption tests call the functions directly and damage their input. The Secrets fixture points
 * QUIRN_SECRETS at a temporary directory laid out as category/name/key, then changes files and
 * modes there to see what the next read gives. Values are remembered between reads, which is why
 * some tests sleep for over a second or poll after a change.
 */
#include "platform/io/crypt.h"
#include "platform/io/file.h"
#include "platform/io/secret.h"
#include "tests/io/support.h"
#include <gtest/gtest.h>
#include <set>
#include <sys/stat.h>
#include <thread>

namespace {

std::string textOf(const MemoryBuffer &buffer)
{
    // The length is passed explicitly because sealed data and keys may contain zero bytes.
    return std::string((const char *)buffer.toByteArray(), buffer.length());
}

TEST(Encryption, OpensOnlyWhatIsWhole)
{
    const std::string key(32, 'k'), text = makeText(50);
    MemoryBuffer sealed, plain;
    aesEncrypt(key.data(), 32, text.data(), text.size(), sealed, "head", 4);
    ASSERT_EQ(sealed.length(), text.size() + aesOverhead);
    aesDecrypt(key.data(), 32, sealed.toByteArray(), sealed.length(), plain, "head", 4);
    EXPECT_EQ(textOf(plain), text);

    auto open = [&](const MemoryBuffer &in, size_t length, const char *withKey, const char *bound) {
        MemoryBuffer out;
        // The byte put in first shows that a failed decryption leaves the output as it was: the
        // length must still be 1, with no unverified text appended.
        out.append('x');
        int code = codeOf([&] { aesDecrypt(withKey, 32, in.toByteArray(), length, out, bound, 4); });
        EXPECT_EQ(out.length(), 1u);
        return code;
    };
    EXPECT_EQ(open(sealed, sealed.length(), std::string(32, 'K').c_str(), "head"), 3022);
    EXPECT_EQ(open(sealed, sealed.length(), key.c_str(), "Head"), 3022);
    EXPECT_EQ(open(sealed, sealed.length() - 1, key.c_str(), "head"), 3022);
    // Shorter than the sealed form of an empty text, so the length has to be checked before any
    // part is taken from the input.
    EXPECT_EQ(open(sealed, aesOverhead - 1, key.c_str(), "head"), 3022);
    // One flipped bit must be noticed wherever it is, from the first byte to the last.
    for (unsigned at : {0u, 16u, 28u, sealed.length() - 1}) {
        MemoryBuffer altered(sealed.length(), sealed.toByteArray());
        altered.writeAt(at, byte(altered.toByteArray()[at] ^ 1));
        EXPECT_EQ(open(altered, altered.length(), key.c_str(), "head"), 3022) << at;
    }
}

// Two messages under one counter would give both away.
TEST(Encryption, NoCounterComesTwice)
{
    constexpr unsigned each = 500;
    std::vector<std::string> heads[4];
    std::vector<std::thread> threads;
    for (auto &mine : heads)
        threads.emplace_back([&mine] {
            for (unsigned i = 0; i < each; i++) {
                MemoryBuffer sealed, plain;
                aesEncrypt("short", 5, "", 0, sealed);
                aesDecrypt("short", 5, sealed.toByteArray(), sealed.length(), plain);
                // Key and text are the same in every call, so only what aesEncrypt varies by
                // itself can make these 28 bytes differ. Each thread fills its own vector and
                // needs no lock; the set is filled after the joins and must hold 4 * 500 = 2000
                // entries.
                mine.push_back(textOf(sealed).substr(0, 28));
            }
        });
    std::set<std::string> all;
    for (unsigned i = 0; i < 4; i++) {
        threads[i].join();
        all.insert(heads[i].begin(), heads[i].end());
    }
    EXPECT_EQ(all.size(), 4 * each);
}

TEST(Encryption, TextsOfThisProcess)
{
    // plain is not empty at first, to show that decryptText appends to its output.
    StringBuffer sealed, plain("> "), other;
    encryptText(sealed, "pass word");
    EXPECT_EQ(strstr(sealed.text(), "pass"), nullptr);
    EXPECT_TRUE(decryptText(plain, sealed.text()));
    EXPECT_STREQ(plain.text(), "> pass word");
    EXPECT_FALSE(decryptText(other, "pass word"));
    EXPECT_FALSE(decryptText(other, "AAAA"));
    EXPECT_FALSE(decryptText(other, ""));
}

class Secrets : public testing::Test
{
protected:
    void SetUp() override { setenv("QUIRN_SECRETS", dir.path.c_str(), 1); }
    void put(const char *path, const char *text, mode_t mode = 0600)
    {
        atomicWriteFile((dir / path).c_str(), text);
        // chmod is not subject to the umask, so a mode such as 0602 is set exactly.
        chmod((dir / path).c_str(), mode);
    }
    std::string get(const char *category, const char *name, const char *key)
    {
        MemoryBuffer value;
        return getSecret(value, category, name, key) ? textOf(value) : "(none)";
    }
    TestDirectory dir;
};

TEST_F(Secrets, AreReadFromFilesThatOthersCannotTouch)
{
    put("tls/server/key", "K");
    put("tls/server/cert", "C", 0644);
    // 0644 lets others read and 0602 lets others write. Either one is enough for a refusal with
    // 3021, which differs from the "(none)" of a file that does not exist.
    put("tls/server/script", "S", 0602);
    ASSERT_EQ(symlink("loop", (dir / "tls/server/loop").c_str()), 0);
    EXPECT_EQ(get("tls", "server", "key"), "K");
    EXPECT_EQ(get("tls", "server", "other"), "(none)");
    EXPECT_EQ(get("tls", "client", "key"), "(none)");
    EXPECT_EQ(getSecretVersion("tls", "client"), 0u);
    EXPECT_NE(getSecretVersion("tls", "server"), 0u);
    EXPECT_EQ(codeOf([&] { get("tls", "server", "cert"); }), 3021);
    EXPECT_EQ(codeOf([&] { get("tls", "server", "script"); }), 3021);
    EXPECT_EQ(codeOf([&] { get("tls", "server", "loop"); }), ELOOP) << "nobody can tell what it is";
    for (const char *file : {"cert", "script"})
        chmod((dir.path + "/tls/server/" + file).c_str(), 0600);
    // Leaves time for the earlier refusals to lapse before the files are read again with their new
    // mode.
    std::this_thread::sleep_for(std::chrono::milliseconds(1100));
    EXPECT_EQ(get("tls", "server", "cert"), "C") << "as soon as it is mended";
    // Each of these is tried as a key and as a name. They are errors, not missing secrets, since a
    // slash or dots could lead out of the secret's directory.
    for (const char *bad : {"", "..", "../tls", "a/b", ".hidden"}) {
        EXPECT_EQ(codeOf([&] { get("tls", "server", bad); }), 3021);
        EXPECT_EQ(codeOf([&] { get("tls", bad, "key"); }), 3021);
    }
}

TEST_F(Secrets, UpdateThreadBringsNewValuesAndKeepsTheLast)
{
    put("db/main/password", "one");
    EXPECT_EQ(get("db", "main", "password"), "one");
    unsigned version = getSecretVersion("db", "main");
    put("db/main/password", "two");
    // The file already says two, but the remembered value is still returned.
    EXPECT_EQ(get("db", "main", "password"), "one");
    startSecretUpdateThread(1);
    // A second start must do no harm, and neither must the second stop at the end.
    startSecretUpdateThread(1);
    // Polls for up to 600 * 50 ms = 30 seconds, so a slow machine does not fail the test.
    for (unsigned i = 0; i < 600 && getSecretVersion("db", "main") == version; i++)
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(get("db", "main", "password"), "two");
    std::filesystem::remove_all(dir.path + "/db");
    std::this_thread::sleep_for(std::chrono::milliseconds(1200));
    EXPECT_EQ(get("db", "main", "password"), "two");
    stopSecretUpdateThread();
    stopSecretUpdateThread();
}

TEST_F(Secrets, PacketKeyIsNeededAndChecked)
{
    // Has to come before any successful initSecretUdpKey in this process, because the getter then
    // returns a key instead of throwing.
    EXPECT_EQ(codeOf([] { getSecretUdpKey(); }), 1413);
    EXPECT_EQ(codeOf([] { initSecretUdpKey(); }), 3021);
    std::string hex;
    // 32 times "aB" gives 64 hex digits, that is 32 bytes of 0xAB. Mixed case and the newline at
    // the end are accepted.
    for (unsigned i = 0; i < 32; i++)
        hex += "aB";
    put("system/udp/aes", (hex + "\n").c_str());
    initSecretUdpKey();
    EXPECT_EQ(textOf(getSecretUdpKey()), std::string(32, '\xAB'));

    // Other nodes change theirs
    auto canOpen = [](const char *key) {
        MemoryBuffer sealed, opened;
        // Seals as another node with this key would; openSealed then has to find a fitting key on
        // this side.
        aesEncrypt(key, 32, "text", 4, sealed, "head", 4);
        return openSealed(getSecretUdpKey(), sealed.toByteArray(), sealed.length(), opened, "head", 4) &&
               textOf(opened) == "text";
    };
    const std::string next(32, 'n'), last(32, 'l');
    EXPECT_TRUE(canOpen(textOf(getSecretUdpKey()).c_str()));
    EXPECT_FALSE(canOpen(next.c_str()));
    // These are 32 raw bytes, not hex digits, and are taken as the key itself.
    put("system/udp/aes", next.c_str());
    put("system/udp/previous", last.c_str());
    // After the wait, packets under the new and the previous key both open, so nodes need not
    // change keys at the same instant. A key from neither file is still refused.
    std::this_thread::sleep_for(std::chrono::milliseconds(1100));
    EXPECT_TRUE(canOpen(next.c_str()));
    EXPECT_TRUE(canOpen(last.c_str()));
    EXPECT_TRUE(canOpen(textOf(getSecretUdpKey()).c_str()));
    EXPECT_FALSE(canOpen(std::string(32, 's').c_str()));
}

} // namespace
