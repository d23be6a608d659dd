#pragma once

#include "kzn/kznfile/filecache.h"
#include "kzn/kznfile/subfile.h"

class IFileIOArray;
class IKeyArray;
class IKeyIndex;
class IKeyIndexSet;

/// Finds the parts of the subfiles that a channel reads. Channel 0 belongs to the server: it has all parts of data
/// files, and the top-level keys of indexes.
class PartOpener
{
public:
    /// If `isOpt` is set, parts that do not exist are left out. If `startCopy` is set, remote parts may be copied to
    /// this node.
    PartOpener(const std::vector<SubFile> &subFiles, unsigned channel, bool isOpt, bool startCopy)
        : subFiles(subFiles), channel(channel), isOpt(isOpt), startCopy(startCopy)
    {
    }

    [[nodiscard]] IFileIOArray *createFileArray();             // new reference
    [[nodiscard]] IKeyArray *createKeyArray(const char *name); // new reference
    /// Whether the parts are small together, and this machine's disk has all of them in the published version.
    bool areSmallAndHere() const;
    /// Returns the keys of all these parts. Returns null if one of them was opened on another machine.
    [[nodiscard]] IKeyArray *createSmallKeyArray();
    bool foundAll() const { return !leftOut; }
    std::vector<Owned<ILazyFileIO>> takeParts() { return std::move(parts); } // all parts that it has opened

private:
    bool tryOpen(const SubFile &sub, auto open);
    ILazyFileIO *openPart(const SubFile &sub, unsigned part, QuirnFileType fileType);
    IKeyIndex *openKey(const SubFile &sub, unsigned part, bool isTopLevel);
    IKeyArray *createPartArray();
    IKeyIndexSet *createKeySet(unsigned part);
    IKeyIndexSet *createTopLevelKeySet(const char *name);

    const std::vector<SubFile> &subFiles;
    const unsigned channel;
    const bool isOpt, startCopy;
    bool leftOut = false;
    std::vector<Owned<ILazyFileIO>> parts;
};
