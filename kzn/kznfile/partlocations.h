// Where the copies of a file part lie.
#pragma once

#include "kzn/kznfile/filecache.h"

class IFileDescriptor;
class StringArray;

/// New reference to one part of the file `lfn`. `remotePart`: the same part where the file was copied from, or null.
/// `channel`: that reads it; 0 for the server.
ILazyFileIO *createPhysicalFile(const char *lfn, IPartDescriptor &part, IPartDescriptor *remotePart,
                                QuirnFileType fileType, unsigned numParts, bool startCopy, unsigned channel);

/// Adds the paths of the part's copies, the preferred clusters first, at most two in a row of one cluster. A copy at
/// `localFileName` on this machine is left out; so are, when a cluster is named, all other clusters or only that one.
void appendRemoteLocations(IPartDescriptor &part, StringArray &locations, const char *localFileName,
                           const char *fromCluster, bool includeFromCluster);

/// The part `partNum` (from 0) of the remote file unless it is known to differ from `part`. Borrowed, or null; both
/// descriptors may be null.
IPartDescriptor *queryMatchingRemotePart(IPartDescriptor *part, IFileDescriptor *remoteFile, unsigned partNum);
