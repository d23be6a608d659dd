// Finds out where the copies of a file part are.
#pragma once

#include "kzn/kznfile/filecache.h"

class IFileDescriptor;
class StringArray;

/// Returns a new reference to one part of the file `lfn`. `remotePart` is the same part of the file that this one was
/// copied from, or null. `channel` is the channel that reads it, or 0 for the server.
ILazyFileIO *createPhysicalFile(const char *lfn, IPartDescriptor &part, IPartDescriptor *remotePart,
                                QuirnFileType fileType, unsigned numParts, bool startCopy, unsigned channel);

/// Adds the paths of the part's copies, beginning with the preferred clusters. It takes at most two copies in a row
/// from the same cluster, and leaves out a copy at `localFileName` on this machine. If `fromCluster` is given, it uses
/// only this cluster (includeFromCluster is set) or all others (it is not set).
void appendRemoteLocations(IPartDescriptor &part, StringArray &locations, const char *localFileName,
                           const char *fromCluster, bool includeFromCluster);

/// Returns part `partNum` (from 0) of the remote file, unless it is known to differ from `part`. The result is
/// borrowed, or null. Both descriptors may be null.
IPartDescriptor *queryMatchingRemotePart(IPartDescriptor *part, IFileDescriptor *remoteFile, unsigned partNum);
