#include "kzn/kznfile/writehandler.h"
#include "platform/core/error.h"
#include "platform/fileservice/fileservice.h"

IQuirnWriteHandler *createQuirnWriteHandler(IQuirnPilkHelper *, ILocalOrDistributedFile *dFile, const StringArray &)
{
    Owned<ILocalOrDistributedFile> file(dFile);
    throwErrorf(MSGAUD_operator, errorUnimplemented, "Unimplemented: writing logical file %s", file->queryName());
}
