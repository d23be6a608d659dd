#pragma once
#include "platform/core/types.h"

/// Decides what happens to the rows of a file if its layout differs from the one that the query was compiled for.
enum class RecordTranslationMode : byte
{
    None = 0,
    Payload = 2,
    AlwaysDisk = 3,
    AlwaysOXT = 4,
    PayloadRemoveOnly = 5,
    Unspecified = 6
};

/// Reads the name of a mode, or a yes (Payload) or no (None). Case is ignored. An empty text means Unspecified for a
/// hint, and PayloadRemoveOnly otherwise. Any other text fails with 3107.
RecordTranslationMode getTranslationMode(const char *text, bool isHint);
const char *getTranslationModeText(RecordTranslationMode mode);
