/*
 * Answers questions about a graph node from its `att` children and its activity kind: which file
 * and index it names, whether it spills, is signed or writes. A name that is set only when the
 * query runs is given as null, so callers have to expect null. The rest builds a cross-reference
 * tree in which an element holds each name once per tag.
 */
#include "kzn/kznplan/nodefiles.h"
#include "kzn/kznfile/resolvedfile.h"
#include "platform/core/containers.h"
#include "platform/tree/tree.h"

// The range relies on the order of the enum: a kind inserted between its two ends counts as well.
static bool readsOnlyIndex(VundActivityKind kind)
{
    return (kind >= VAKindexread && kind <= VAKindexexists) || kind == VAKindexgroupexists ||
           kind == VAKindexgroupcount;
}

// The mere presence of the dynamic mark hides the name, whatever its value.
static const char *queryFixedFileName(const IPropertyTree &node)
{
    return node.exists("att[@name='_file_dynamic']") ? nullptr : node.queryText("att[@name='_fileName']/@value");
}

const char *queryNodeFileName(const IPropertyTree &node, VundActivityKind kind)
{
    return readsOnlyIndex(kind) ? nullptr : queryFixedFileName(node);
}

// Nodes that read only an index keep its name in `_fileName`, hence the different attribute.
const char *queryNodeIndexName(const IPropertyTree &node, VundActivityKind kind)
{
    if (readsOnlyIndex(kind))
        return queryFixedFileName(node);
    return node.exists("att[@name='_indexFile_dynamic']") ? nullptr
                                                          : node.queryText("att[@name='_indexFileName']/@value");
}

bool hasNameOfRun(const IPropertyTree &node)
{
    return node.exists("att[@name='_file_dynamic']") || node.exists("att[@name='_indexFile_dynamic']");
}

bool isSpillNode(const IPropertyTree &node)
{
    return node.readBool("att[@name='_isSpill']/@value") || node.readBool("att[@name='_isSpillGlobal']/@value");
}

bool isCodeSignedNode(const IPropertyTree &node)
{
    const char *signer = node.queryText("att[@name='signedBy']/@value");
    return signer && *signer;
}

bool writesFile(VundActivityKind kind)
{
    return kind == VAKdiskwrite || kind == VAKpiperead || kind == VAKpipewrite || kind == VAKindexwrite ||
           kind == VAKspillwrite;
}

// Returns null if `reply` already has that name under `element`. Only direct children are
// compared, so a file can appear both at the top and within a superfile.
static IPropertyTree *addXrefInfo(IPropertyTree &reply, const char *element, const char *name)
{
    if (reply.findChild(element, "@name", name))
        return nullptr;
    IPropertyTree *added = reply.addChild(element, createPTree(element));
    added->setAttribute("@name", name);
    return added;
}

void addXrefFileInfo(IPropertyTree &reply, const IResolvedFile &file)
{
    if (!file.isSuperFile()) {
        addXrefInfo(reply, "File", file.queryFileName());
        return;
    }
    // Null means that the superfile was listed before, along with its subfiles.
    IPropertyTree *superFile = addXrefInfo(reply, "SuperFile", file.queryFileName());
    if (!superFile)
        return;
    StringBuffer name;
    for (unsigned i = 0; file.getSubFileName(i, name); ++i) {
        addXrefInfo(*superFile, "File", name.text());
        name.clear();
    }
}

IPropertyTree *addXrefLibraryInfo(IPropertyTree &reply, const char *libraryName)
{
    return addXrefInfo(reply, "Library", libraryName);
}
