#pragma once

#include "platform/core/types.h"

class IDirectStreamReader;
class IException;
class IInMemoryIndexManager;
class ITranslatorSet;

/// Adds the file and the line to an exception of a transform, if a value does not fit its field. `pos` is where the row
/// of CSV, XML or JSON begins in the stream. To count the lines, the part is read again. Other exceptions are returned
/// unchanged.
[[nodiscard]] IException *nameLine(IException *taken, IInMemoryIndexManager &manager, const ITranslatorSet *translators,
                                   const IDirectStreamReader &stream, offset_t pos);
