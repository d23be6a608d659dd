#include "kzn/kznfile/fileioarray.h"
#include "kzn/kzn/errors.h"
#include "platform/core/hash.h"
#include "platform/observe/log.h"

void CFileIOArray::addFile(IFileIO *taken, offset_t base, unsigned subFile, const char *logicalName, int formatCrc)
{
    parts.push_back({Owned<IFileIO>(taken), taken ? base : 0, subFile, logicalName ? logicalName : ""});
    if (taken)
        ++valid;
    if (!formatCrc)
        return;
    if (actualCrc && actualCrc != formatCrc)
        multipleFormatsSeen = true;
    else
        actualCrc = formatCrc;
}

const CFileIOArray::Part &CFileIOArray::findPart(unsigned partNo, const char *operation) const
{
    if (partNo >= parts.size()) {
        Owned<IException> error(makeErrorf(errorFile, "%s requested invalid part %u", operation, partNo));
        logException(error.get());
        throw error.detach();
    }
    return parts[partNo];
}

IFileIO *CFileIOArray::getFilePart(unsigned partNo, offset_t &base) const
{
    const Part &part = findPart(partNo, "getFilePart");
    base = part.base;
    return part.file.getLink();
}

const char *CFileIOArray::queryLogicalFilename(unsigned partNo) const
{
    return findPart(partNo, "queryLogicalFilename").logicalName.get();
}

unsigned CFileIOArray::getSubFile(unsigned partNo) const
{
    REQUIRE(partNo < parts.size());
    return parts[partNo].subFile;
}

offset_t CFileIOArray::partSize(unsigned partNo) const
{
    REQUIRE(partNo < parts.size());
    LockScope block(crit);
    const Part &part = parts[partNo];
    if (part.size == unknownFileSize)
        part.size = part.file ? part.file->size() : 0;
    return part.size;
}

offset_t CFileIOArray::size() const
{
    LockScope block(crit);
    if (totalSize == unknownFileSize) {
        offset_t total = 0;
        for (unsigned partNo = 0; partNo < parts.size(); ++partNo)
            total += partSize(partNo);
        totalSize = total;
    }
    return totalSize;
}

StringBuffer &CFileIOArray::getId(StringBuffer &out) const
{
    MD5Digest digest;
    for (const Part &part : parts)
        if (const IFileIO *file = part.file.get())
            digest.add(sizeof(file), &file);
    return digest.finishHex(out);
}
