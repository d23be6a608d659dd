#pragma once
#include "platform/core/text.h"

class IPropertyTree;

/// Makes files of other hosts ("//host/path") available. "RemoteFiles/Host" elements of the configuration map a host
/// ("@address") to a directory of this machine ("@directory"). Files of other hosts do not exist. A mapped path cannot
/// lead out of its directory, not even through links.
void installDefaultFileHooks(const IPropertyTree *config);

/// Translates the name of a remote file to a local path. Returns false if it does not translate this name.
using RemoteNameTranslator = bool (*)(const char *name, StringBuffer &localPath);
void setRemoteNameTranslator(RemoteNameTranslator translator); // null: there is none
