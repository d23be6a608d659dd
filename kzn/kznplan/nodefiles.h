#pragma once

#include "platform/runtime/kinds.h"

class IPropertyTree;
class IResolvedFile;

// The files that an activity of a graph reads. This returns a borrowed name; null if there is no file, or only the run
// knows its name.
const char *queryNodeFileName(const IPropertyTree &node, VundActivityKind kind);
const char *queryNodeIndexName(const IPropertyTree &node, VundActivityKind kind);

bool hasNameOfRun(const IPropertyTree &node); // only the run knows the name of a file

bool isSpillNode(const IPropertyTree &node); // the run itself writes the file that it reads
bool isCodeSignedNode(const IPropertyTree &node);
bool writesFile(VundActivityKind kind); // or a pipe: a name in its node is then not that of a file to read

// These add cross references. An entry that exists already is not added again.
void addXrefFileInfo(IPropertyTree &reply, const IResolvedFile &file);
// borrowed; null if it existed already
IPropertyTree *addXrefLibraryInfo(IPropertyTree &reply, const char *libraryName);
