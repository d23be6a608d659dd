#pragma once

#include "platform/core/types.h"

enum class FileFormatMode : byte
{
    flat = 0,
    csv = 1,
    xml = 2,
    json = 3,
    index = 4
};
