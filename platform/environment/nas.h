#pragma once
#include "platform/core/text.h"

class IPropertyTree;

/// Reads the "NAS/Mount" elements of the configuration. Names that begin with "@prefix" are then found below "@local"
/// on this machine. Without such elements, names are not translated.
void useNASTranslation(const IPropertyTree *config);

/// Appends the local path for the name of a remote file. Returns false if no mount contains it, or if the path leads
/// out of the mount.
bool translateNASName(const char *name, StringBuffer &localPath);
