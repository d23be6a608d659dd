// How logical files are put together while they are resolved.
#pragma once

#include "kzn/kznfile/resolvedfile.h"

class IDistributedFile;
class IFileDescriptor;
class IQuirnPilkHelper;
class MemoryBuffer;
enum class AccessMode : unsigned;

/// Sub files are added before the file is shared.
class IResolvedFileCreator : public IResolvedFile
{
public:
    virtual void addSubFile(const char *localFileName) = 0; ///< one part of this machine, which exists
    virtual void addSubFile(const IResolvedFile *sub) = 0;  ///< all that it has; links
    /// Under this file's own name. Both are linked; `remoteSub`: where it was copied from, or null.
    virtual void addSubFile(IFileDescriptor *sub, IFileDescriptor *remoteSub) = 0;
};

// New references

/// Of the cluster store's catalogue. A superfile that is not dynamic learns of changes: it leaves its cache, and has
/// the queries reloaded.
IResolvedFile *createResolvedFile(const char *lfn, IDistributedFile *dFile, IQuirnPilkHelper *pilkHelper,
                                  bool isDynamic, bool cacheIt);
/// No sub files yet. `physical`: its path on this machine, or null.
IResolvedFileCreator *createResolvedFile(const char *lfn, const char *physical, bool isSuperFile);
/// From what serializePartial wrote on another node.
IResolvedFile *createResolvedFile(const char *lfn, MemoryBuffer &information);

/// What the agents of the channel read of the file is opened, and stays so with the file.
void openFileParts(const IResolvedFile &file, unsigned channel);
