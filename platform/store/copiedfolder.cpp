#include "platform/store/copiedfolder.h"

#include "platform/core/clock.h"
#include "platform/io/file.h"
#include "platform/store/catalogue.h"
#include "platform/store/filemark.h"
#include "platform/store/storeplace.h"
#include "platform/tree/config.h"

#include <filesystem>

/// Whether `own`, in the data folder of this process, is the same directory as `original`, but their projects are not:
/// then a link to the data was copied with the folder.
static bool isSharedByLink(const std::filesystem::path &original, const std::filesystem::path &own)
{
    std::error_code failure;
    if (!std::filesystem::equivalent(original, own, failure))
        return failure && !isMissingFile(failure.value()); // it may be, and then its files belong to others
    const std::filesystem::path data = std::filesystem::path(getDataDirectory(0)) / "";
    std::filesystem::path theirs = original, ours = own;
    for (; ours != data.parent_path().parent_path() && ours.has_relative_path(); ours = ours.parent_path())
        theirs = theirs.parent_path();
    return !std::filesystem::equivalent(theirs, ours, failure);
}

/// A copied store still names the files of the folder that it was copied from. The copy has the same files: the
/// suffix of a name identifies a version.
void preferOwnCopy(IFileDescriptor &file)
{
    std::string directory;
    for (unsigned i = 0; i < file.countParts(); ++i) {
        StringBuffer path, original, own, part;
        file.queryPartAt(i)->getLocalPath(path, 0);
        if (!findUniqueSuffix(path.text()) || isInOwnFolder(path.text()))
            return;
        splitFilename(path.text(), &original, &original, &part, &part);
        getLFNDirectoryUsingBaseDir(own, file.queryProperties().queryAttribute("@name"), getDataDirectory(0).c_str());
        directory = own.text();
        if (!Owned<IFile>(createFileObject(own.append(part.text()).text()))->exists() ||
            isSharedByLink(original.text(), directory))
            return;
    }
    if (directory.empty())
        return;
    file.setDirectory(directory.c_str());
    for (unsigned i = 0; i < file.countParts(); ++i) { // "cp -r" gives the copies times of their own
        IPartDescriptor &part = *file.queryPartAt(i);
        StringBuffer path, time;
        CDateTime modified;
        if (part.queryProperties().queryAttribute("@modified") &&
            Owned<IFile>(createFileObject(part.getLocalPath(path, 0).text()))->getModified(modified)) {
            modified.dropFraction();
            part.queryProperties().setAttribute("@modified", modified.getText(time).text());
        }
    }
}
