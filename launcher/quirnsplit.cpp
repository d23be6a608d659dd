// Writes a published flat file or index again in N parts, for a cluster with N channels.
#include "kzn/kzn/errors.h"
#include "kzn/kznfile/splitfile.h"
#include "launcher/storeclient.h"
#include "platform/core/containers.h"
#include "platform/core/error.h"
#include "platform/io/file.h"
#include "platform/observe/log.h"

#include <cstdio>

static constexpr char usage[] =
    "Usage: quirnsplit --parts=N [--as=NAME] [--servers=HOST,...] [--config=FILE] FILE\n"
    "Splits a published flat file or index into N parts, one for each channel. FILE is its logical name.\n"
    "Without --config, the configuration is etc/quirn.yaml, as for a node.\n"
    "  --as=NAME           keeps FILE and publishes the parts as NAME\n"
    "  --overwrite         replaces NAME if it exists\n"
    "  --keyFile=PATH      file with the key of an encrypted FILE, without a line break at the end\n"
    "  --blobs=FIELD,...   the fields of an index that refer to blobs\n";

static SplitOptions readSplitOptions(const IPropertyTree &options, unsigned numParts)
{
    SplitOptions split{numParts};
    split.overwrite = options.readBool("@overwrite");
    if (const char *path = options.queryAttribute("@keyFile")) {
        StringBuffer key;
        if (!readWholeFile(path, key))
            throwErrorf(MSGAUD_user, errorFile, "Cannot read %s", path);
        split.encryptionKey.assign(key.text(), key.length());
    }
    StringArray fields;
    splitList(options.queryAttribute("@blobs"), ',', fields, true);
    for (unsigned i = 0; i < fields.length(); ++i)
        split.blobFields.push_back(fields.item(i));
    return split;
}

int main(int argc, char **argv)
{
    const std::vector<OwnOption> own = {{"parts"},   {"as"},    {"overwrite", OwnOption::Flag},
                                        {"keyFile"}, {"blobs"}, {"servers"}};
    checkOptions(argv, usage, own);
    removeLog(); // the program itself says what is wrong
    return withOptions(argv, own, [](const IPropertyTree &options, const std::vector<const char *> &files) {
        const char *newName = options.queryAttribute("@as");
        const int numParts = options.readInt("@parts");
        if (files.size() != 1 || numParts < 1) {
            fputs(usage, stderr);
            return false;
        }
        const SplitOptions split = readSplitOptions(options, unsigned(numParts));
        connectToStore(options);
        const char *target = newName ? newName : files[0];
        const unsigned numFiles = splitPublishedFile(files[0], target, split);
        printf("%s has %d part%s%s: %u file%s\n", target, numParts, numParts > 1 ? "s" : "",
               numFiles > split.numParts ? " and the top-level part of an index" : "", numFiles,
               numFiles > 1 ? "s" : "");
        return true;
    });
}
