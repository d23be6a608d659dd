// The secret store: files DIRECTORY/category/name/key, where DIRECTORY is $QUIRN_SECRETS or else /run/secrets/quirn.
// A file that others may read or write is refused (3021).
#pragma once
#include "platform/core/buffer.h"
#include "platform/core/text.h"

// Appends the value; false when it is not there.
bool getSecret(MemoryBuffer &out, const char *category, const char *name, const char *key);
// Changes with the content: what was made from a secret is then made anew. 0 when it is not there.
unsigned getSecretVersion(const char *category, const char *name);
// Reads it again now: for those whose secret was refused, or is about to be used for long.
void refreshSecret(const char *category, const char *name);

// Reads known secrets again every so many seconds (0: 600). Started already: nothing.
void startSecretUpdateThread(unsigned seconds);
void stopSecretUpdateThread();

// The key of packets between nodes: secret "system/udp/aes". Without one 3021.
void initSecretUdpKey();
// 32 bytes, the same until the process ends.
const MemoryBuffer &getSecretUdpKey();
// Appends what another node has sealed with this key (aesEncrypt, also for `bound`), or with one that is in the store
// now: "system/udp/aes" and "previous" beside it. So nodes can be restarted one after another with a new key.
// False: with none of them.
bool openSealed(const MemoryBuffer &key, const void *sealed, size_t length, MemoryBuffer &out,
                const void *bound = nullptr, size_t boundLength = 0);

// For texts that this process keeps in memory: readable by it alone.
void encryptText(StringBuffer &out, const char *plain);
bool decryptText(StringBuffer &out, const char *encrypted);
