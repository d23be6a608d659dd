#pragma once
#include "platform/core/text.h"

class IFile;
class IFileIO;
class IPropertyTree;

/// Makes files of other hosts ("//host/path") reachable where "RemoteFiles/Host" elements of the configuration map a
/// host ("@address") to a directory of this machine ("@directory"); files of all other hosts do not exist. The mapped
/// path stays below that directory, links included.
void installDefaultFileHooks(const IPropertyTree *config);

/// Puts a local path in the place of a remote name. False: not translated.
using RemoteNameTranslator = bool (*)(const char *name, StringBuffer &localPath);
void setRemoteNameTranslator(RemoteNameTranslator translator); // null: none

// Without a remote file server there is nothing to wait for, cache, force or disconnect; kept for their callers.
void setRemoteFileTimeouts(unsigned lookupMs, unsigned readMs); // 0: stays as it is
void setRemoteSocketCaching(bool on);
void enableForceRemoteReads();
void disconnectRemoteFile(IFile *file);
void disconnectRemoteIoOnExit(IFileIO *io, bool on = true);
