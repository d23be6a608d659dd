#pragma once

#include "platform/io/stream.h"

/// Makes it possible to peek into a plain stream, such as the output of a program. Links the stream.
ISerialInputStream *createPeekingStream(ISimpleReadStream *source);
