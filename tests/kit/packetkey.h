/*
 * Sets up a packet key from a directory made for this purpose. The variable and the key file must
 * be in place before initSecretUdpKey() runs.
 */
#pragma once

#include "platform/io/file.h"
#include "platform/io/secret.h"
#include "tests/kit/directory.h"

#include <sys/stat.h>

/// Gives this process a packet key.
struct PacketKey
{
    PacketKey()
    {
        TestDirectory secrets;
        setenv("QUIRN_SECRETS", secrets.path.c_str(), 1);
        atomicWriteFile((secrets / "system/udp/aes").c_str(), std::string(64, 'a').c_str());
        chmod((secrets / "system/udp/aes").c_str(), 0600);
        initSecretUdpKey();
    }
};
