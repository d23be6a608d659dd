// The builder of index files, for those that say more about one than createKeyBuilder takes.
#pragma once

#include "platform/index/format.h"
#include "platform/index/keybuilder.h"

namespace keyfile {

// Of the layout: keyed size, whether it is a top-level key, and partitions.
IKeyBuilder *createBuilder(IFileIOStream *out, unsigned flags, unsigned nodeSize, const FileTail &layout,
                           unsigned maxRecordSize, IHVundIndexWriteArg *helper, const char *compression,
                           bool checkOrder);

} // namespace keyfile
