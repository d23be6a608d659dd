#pragma once

#include "kzn/kznfile/filecache.h"
#include "kzn/kznfile/subfile.h"

class IFileIOArray;
class IKeyArray;
class IKeyIndex;
class IKeyIndexSet;

/// Finds what a channel reads of the sub files. Channel 0 is the server's own: it has all parts of data files, and the
/// top-level keys of indexes.
class PartOpener
{
public:
    /// `isOpt`: parts that cannot be found are left out. `startCopy`: remote ones may be copied to this node.
    PartOpener(const std::vector<SubFile> &subFiles, unsigned channel, bool isOpt, bool startCopy)
        : subFiles(subFiles), channel(channel), isOpt(isOpt), startCopy(startCopy)
    {
    }

    [[nodiscard]] IFileIOArray *createFileArray();             // new
    [[nodiscard]] IKeyArray *createKeyArray(const char *name); // new
    bool foundAll() const { return !leftOut; }
    std::vector<Owned<ILazyFileIO>> takeParts() { return std::move(parts); } // all that it has opened

private:
    bool tryOpen(const SubFile &sub, auto open);
    ILazyFileIO *openPart(const SubFile &sub, unsigned part, QuirnFileType fileType);
    IKeyIndex *openKey(const SubFile &sub, unsigned part, bool isTopLevel);
    IKeyIndexSet *createKeySet(unsigned part);
    IKeyIndexSet *createTopLevelKeySet(const char *name);

    const std::vector<SubFile> &subFiles;
    const unsigned channel;
    const bool isOpt, startCopy;
    bool leftOut = false;
    std::vector<Owned<ILazyFileIO>> parts;
};
