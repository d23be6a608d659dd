#pragma once

#include "platform/core/types.h"

class IDirectStreamReader;
class IException;
class IInMemoryIndexManager;
class ITranslatorSet;

/// What a transform threw about a row of CSV, XML or JSON that begins at `pos` of the stream: a value that does not fit
/// its field gets the file and the line, for which the part is read once more. All else stays as it is.
[[nodiscard]] IException *nameLine(IException *taken, IInMemoryIndexManager &manager, const ITranslatorSet *translators,
                                   const IDirectStreamReader &stream, offset_t pos);
