#pragma once
#include "platform/core/text.h"

class IPropertyTree;

/// Takes over the "NAS/Mount" elements of the configuration: names that begin with "@prefix" are found below "@local"
/// on this machine. None: nothing is translated.
void useNASTranslation(const IPropertyTree *config);

/// Appends the local path of a remote file name; false when no mount holds it, or it leads out of that.
bool translateNASName(const char *name, StringBuffer &localPath);
