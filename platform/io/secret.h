// The secret store consists of files DIRECTORY/category/name/key. DIRECTORY is $QUIRN_SECRETS, or /run/secrets/quirn if
// that is not set. A file that other users may read or write is refused with error 3021.
#pragma once
#include "platform/core/buffer.h"
#include "platform/core/text.h"

// Appends the value. Returns false if it does not exist.
bool getSecret(MemoryBuffer &out, const char *category, const char *name, const char *key);
// Returns a number that changes with the content, so that objects made from a secret can be made again. Returns 0 if
// the secret does not exist.
unsigned getSecretVersion(const char *category, const char *name);
// Reads the secret again now. Use it if a secret was refused, or if you are about to use it for a long time.
void refreshSecret(const char *category, const char *name);

// Starts a thread that reads all known secrets again every `seconds` seconds; 0 means 600. Does nothing if the thread
// is running.
void startSecretUpdateThread(unsigned seconds);
void stopSecretUpdateThread();

// Reads the key for packets between nodes, which is the secret "system/udp/aes". Throws error 3021 if it does not
// exist.
void initSecretUdpKey();
// Returns 32 bytes, which do not change until the process ends.
const MemoryBuffer &getSecretUdpKey();
// Decrypts data from another node and appends it. The data was encrypted by aesEncrypt (also for `bound`) with this
// key, or with a key that is now in the store: "system/udp/aes" or "system/udp/previous". So nodes can be restarted one
// after another with a new key. Returns false if no key fits.
bool openSealed(const MemoryBuffer &key, const void *sealed, size_t length, MemoryBuffer &out,
                const void *bound = nullptr, size_t boundLength = 0);

// These are for texts that this process keeps in memory. Only this process can decrypt them.
void encryptText(StringBuffer &out, const char *plain);
bool decryptText(StringBuffer &out, const char *encrypted);
