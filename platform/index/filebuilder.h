// Creates the builder of an index file from more details than createKeyBuilder takes.
#pragma once

#include "platform/index/format.h"
#include "platform/index/keybuilder.h"

namespace keyfile {

// Uses these members of `layout`: the keyed size, the partitions, and whether this is a top-level key.
IKeyBuilder *createBuilder(IFileIOStream *out, unsigned flags, unsigned nodeSize, const FileTail &layout,
                           unsigned maxRecordSize, IHVundIndexWriteArg *helper, const char *compression,
                           bool checkOrder);

} // namespace keyfile
