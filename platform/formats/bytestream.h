#pragma once

#include "platform/io/stream.h"

/// Lets a plain stream, such as a program's output, be peeked into. Links it.
ISerialInputStream *createPeekingStream(ISimpleReadStream *source);
