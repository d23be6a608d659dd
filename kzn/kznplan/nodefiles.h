#pragma once

#include "platform/runtime/kinds.h"

class IPropertyTree;
class IResolvedFile;

// The files that an activity of a graph reads. Borrowed; null when there is none or only the run knows its name.
const char *queryNodeFileName(const IPropertyTree &node, VundActivityKind kind);
const char *queryNodeIndexName(const IPropertyTree &node, VundActivityKind kind);

bool isSpillNode(const IPropertyTree &node); // its file is one that the run itself writes
bool isCodeSignedNode(const IPropertyTree &node);
bool writesFile(VundActivityKind kind); // or pipes: a name in its node is no file to read

// Cross references: what is there already is not added again.
void addXrefFileInfo(IPropertyTree &reply, const IResolvedFile &file);
IPropertyTree *addXrefLibraryInfo(IPropertyTree &reply, const char *libraryName); // borrowed; null: was there already
