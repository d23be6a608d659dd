// How logical files are put together when they are resolved.
#pragma once

#include "kzn/kznfile/resolvedfile.h"

class IDistributedFile;
class IFileDescriptor;
class IQuirnPilkHelper;
class MemoryBuffer;
enum class AccessMode : unsigned;

/// A resolved file to which subfiles can be added. Add them before the file is shared.
class IResolvedFileCreator : public IResolvedFile
{
public:
    /// Adds a file on this machine, which has to exist, as one part.
    virtual void addSubFile(const char *localFileName) = 0;
    virtual void addSubFile(const IResolvedFile *sub) = 0; ///< adds all parts of `sub`; links it
    /// Adds a subfile under this file's own name. Links both arguments. `remoteSub` is the file that it was copied
    /// from, or null.
    virtual void addSubFile(IFileDescriptor *sub, IFileDescriptor *remoteSub) = 0;
};

// These functions return new references

/// Resolves a file of the cluster store's catalogue. A superfile that is not dynamic is notified of changes. It then
/// leaves its cache, and has the queries reloaded.
IResolvedFile *createResolvedFile(const char *lfn, IDistributedFile *dFile, IQuirnPilkHelper *pilkHelper,
                                  bool isDynamic, bool cacheIt);
/// Creates a file without subfiles. `physical` is its path on this machine, or null.
IResolvedFileCreator *createResolvedFile(const char *lfn, const char *physical, bool isSuperFile);
/// Creates a file from what serializePartial has written on another node.
IResolvedFile *createResolvedFile(const char *lfn, MemoryBuffer &information);

/// Opens the parts of the file that agents of this channel read. They stay open as long as the file exists.
void openFileParts(const IResolvedFile &file, unsigned channel);
