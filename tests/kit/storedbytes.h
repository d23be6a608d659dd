#pragma once

#include "platform/core/buffer.h"
#include "platform/runtime/meta.h"
#include "platform/runtime/serialize.h"

#include <string>

/// Returns a row in the form in which files and other nodes have it.
inline std::string storedBytes(IOutputMetaData *meta, const void *row)
{
    MemoryBuffer out;
    CVundDemoRowSerializer target(out);
    Owned<IOutputRowSerializer> serializer(meta->createDiskSerializer(nullptr, 1));
    serializer->serialize(target, static_cast<const byte *>(row));
    return {reinterpret_cast<const char *>(out.toByteArray()), out.length()};
}
