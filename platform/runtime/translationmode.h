#pragma once
#include "platform/core/types.h"

/// What happens to the rows of a file whose layout differs from the one that a query was compiled for.
enum class RecordTranslationMode : byte
{
    None = 0,
    Payload = 2,
    AlwaysDisk = 3,
    AlwaysOXT = 4,
    PayloadRemoveOnly = 5,
    Unspecified = 6
};

/// Reads a mode's own name, or a yes (Payload) or no (None), in any case. An empty text is Unspecified for a hint and
/// PayloadRemoveOnly otherwise. Any other text: 3107.
RecordTranslationMode getTranslationMode(const char *text, bool isHint);
const char *getTranslationModeText(RecordTranslationMode mode);
