#pragma once

// The nodes of a cluster use different disks, and replace their files at different moments. They all have the same
// package map. If it has the size and time of each part, all nodes read the same files, or none.

#include "platform/core/clock.h"
#include "platform/core/error.h"
#include "platform/loader/dllserver.h"
#include "platform/store/filedesc.h"
#include "platform/tree/tree.h"

/// Returns whether the configuration has agents that answer other nodes.
inline bool sharesAgents(const IPropertyTree &options)
{
    return options.countMatches("QuirnServerProcess") > 1 && !options.readBool("@localAgent");
}

/// Looks up on this machine what the map does not say about a part.
inline void describePart(IPartDescriptor &part, const char *fileId, bool isShared)
{
    IPropertyTree &known = part.queryProperties();
    const char *size = part.queryFile().isCompressed() ? "@compressedSize" : "@size";
    if (known.queryAttribute(size) && known.queryAttribute("@modified"))
        return;
    RemoteFilename place; // a node that answers by itself notices with a reload that its files were replaced
    if (!isShared && part.locateCopy(0, place).isLocal())
        return;
    StringBuffer path, time;
    Owned<IFile> file(createFileObject(part.getLocalPath(path, 0).text()));
    CDateTime modified;
    if (!file->exists() || !file->getModified(modified))
        throwErrorf(
            MSGAUD_user, DllErrNotFound,
            "The package map does not say which version of %s to read, and part %u is not on this machine (%s). "
            "Publish the map from a machine that has all parts, or add to its File, with the time in UTC: "
            "<Part num=\"%u\" size=\"BYTES\" modified=\"YYYY-MM-DDTHH:MM:SS\"/>",
            fileId, part.queryNumber() + 1, path.text(), part.queryNumber() + 1);
    if (!known.queryAttribute(size))
        known.writeInt64(size, int64_t(file->size()));
    if (!known.queryAttribute("@modified"))
        known.setAttribute("@modified", modified.getText(time).text());
}

/// Completes the map. If it cannot, throws what the user has to write into the map.
inline void describeFiles(IPropertyTree &packageMap, bool isShared)
{
    for (IPropertyTree &file : eachMatch(packageMap, "//File")) {
        const char *id = file.queryAttribute("@id");
        Owned<IFileDescriptor> parts(createFileDescriptor(linked(&file)));
        for (unsigned i = 0; i < parts->countParts(); ++i)
            describePart(*parts->queryPartAt(i), id ? id : "a file", isShared);
    }
}
