#pragma once

#include "platform/store/filedesc.h"

/// If the file's parts are in the folder that this store was copied from, has it use the copies in this folder.
void preferOwnCopy(IFileDescriptor &file);
