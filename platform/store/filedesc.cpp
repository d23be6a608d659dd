// All that is known of a file is in a single "File" tree. Setters write to it and getters read from it, so what is
// stored, sent and returned is always the same. Only the node groups are kept outside the tree.

#include "platform/store/filedesc.h"
#include "platform/core/error.h"
#include "platform/store/catalogue.h"
#include "platform/store/nodegroup.h"
#include "platform/store/planes.h"
#include "platform/tree/config.h"
#include <algorithm>
#include <memory>

namespace {

[[noreturn]] void throwBadDescription() { throwError(4122, "Invalid file description"); }

// Replaces %p by the part number counted from one, %n by the number of parts and %% by a percent
// sign. For part 0 of 3, "x._%p_of_%n" becomes "x._1_of_3". The letters are case-sensitive, and
// any other percent sign, also one at the end of the mask, is copied as it is.
StringBuffer &expandMask(StringBuffer &out, const char *mask, unsigned part, unsigned parts)
{
    for (; *mask; ++mask) {
        char next = *mask == '%' ? mask[1] : 0;
        if (next == 'p')
            out.append(part + 1);
        else if (next == 'n')
            out.append(parts);
        else if (next == '%')
            out.append('%');
        else {
            out.append(*mask);
            continue;
        }
        // Skips the letter after the percent sign; the loop itself skips only one character.
        ++mask;
    }
    return out;
}

// Writers only send addresses. A name would make the receiver ask a name server, on behalf of whoever forged the data.
bool holdsAddressesOnly(const char *nodes)
{
    StringArray each;
    splitList(nodes, ',', each);
    for (unsigned i = 0; i < each.length(); ++i) {
        std::string_view node = each.item(i);
        bool isIPv6 = std::count(node.begin(), node.end(), ':') > 1;
        if (node.find_first_not_of(isIPv6 ? "0123456789abcdefABCDEF.:[]%" : "0123456789.:") != node.npos)
            return false;
    }
    return true;
}

// A named group of nodes and the rule that spreads the copies over them. Both ways of adding a
// cluster make sure that `nodes` is set and, for groups given by a caller, not empty, since
// queryNode uses it unchecked.
struct Cluster
{
    Linked<IGroup> nodes;
    ClusterPartDiskMapSpec map;
    StringAttr name;
};

class FileDescriptor;

// A part lives as long as its file, and uses its reference count.
class PartDescriptor final : public IPartDescriptor
{
public:
    PartDescriptor(FileDescriptor &file, unsigned number, IPropertyTree *taken)
        : file(file), number(number), properties(taken)
    {
    }
    void Link() const override;
    bool Release() const override;
    unsigned queryNumber() const override { return number; }
    IFileDescriptor &queryFile() override;
    IPropertyTree &queryProperties() override { return *properties; }
    bool getCrc(unsigned &crc) const override;
    unsigned countCopies() const override;
    unsigned clusterOfCopy(unsigned copy) const override;
    RemoteFilename &locateCopy(unsigned copy, RemoteFilename &out) const override;
    StringBuffer &getLocalPath(StringBuffer &out, unsigned copy) const override;

private:
    // Not counted: the file owns its parts, and a counted link back would keep both alive for
    // ever.
    FileDescriptor &file;
    // Counted from zero, while "@num" in the tree is counted from one.
    unsigned number;
    // The same node that hangs in the file's tree, not a copy, so a change made here is stored and
    // sent with the file.
    Owned<IPropertyTree> properties;
};

class FileDescriptor final : public CInterfaceOf<IFileDescriptor>
{
public:
    // `complete`: the file has all its parts, also those that are not in the tree.
    FileDescriptor(IPropertyTree *taken, bool complete);

    unsigned countParts() const override { return unsigned(parts.size()); }
    // Null means that the index is too high or that the part was not sent, so callers with a
    // received file must expect gaps.
    IPartDescriptor *queryPartAt(unsigned idx) override { return idx < parts.size() ? parts[idx].get() : nullptr; }
    IPropertyTree &queryProperties() override { return *tree; }
    bool isCompressed() const override { return tree->readBool("@blockCompressed"); }
    const char *queryKind() const override { return tree->queryAttribute("@kind"); }
    const char *queryFormat() const override { return tree->queryAttribute("@format"); }
    StringBuffer &describe(StringBuffer &out) const override
    {
        const char *name = queryName();
        out.append(name ? name : "unnamed file").append(", ").append(countParts()).append(" parts");
        // The address comparison finds the first cluster, which gives text such as "a::b, 3 parts
        // on x, y".
        for (const Cluster &cluster : clusters)
            out.append(&cluster == &clusters[0] ? " on " : ", ").append(cluster.name.get());
        return out;
    }
    unsigned countClusters() const override { return unsigned(clusters.size()); }
    IGroup *queryClusterNodes(unsigned idx) override { return cluster(idx).nodes.get(); }
    StringBuffer &getClusterLabel(unsigned idx, StringBuffer &out) const override
    {
        return out.append(cluster(idx).name.get());
    }
    void setLogicalName(const char *name) override { tree->setAttribute("@name", name); }
    void setPartCount(unsigned num) override;
    void setMask(const char *mask) override { tree->setAttribute("@partmask", mask); }
    void setDirectory(const char *dir) override { tree->setAttribute("@directory", dir); }
    void placePart(unsigned idx, const SocketEndpoint &node, const char *path, IPropertyTree *attributes) override;
    void addCluster(IGroup *group, const ClusterPartDiskMapSpec &map, const char *name) override;
    // The caller shares the live tree: later setters change what it sees, and its own changes
    // reach this file.
    IPropertyTree *getTree() const override { return tree.getLink(); }
    void writeParts(MemoryBuffer &out, const UnsignedArray &chosen) const override;

    struct Copy
    {
        unsigned cluster; // 0 also if no cluster is named; the file is then on this machine
        unsigned number;  // number of the copy within the cluster
    };
    Copy findCopy(unsigned copy) const;
    unsigned countCopies() const;
    const SocketEndpoint *queryNode(unsigned part, const Copy &copy) const; // null: this machine
    StringBuffer &getPath(StringBuffer &out, unsigned part, const Copy &copy) const;

private:
    const Cluster &cluster(unsigned idx) const
    {
        REQUIRE(idx < clusters.size());
        return clusters[idx];
    }
    const char *queryName() const
    {
        const char *name = tree->queryAttribute("@name");
        return name ? name : tree->queryAttribute("@id");
    }
    static IPropertyTree *createClusterElement(const Cluster &cluster);
    void addStoredClusters(bool complete);

    Owned<IPropertyTree> tree;
    std::vector<std::unique_ptr<PartDescriptor>> parts; // null: the part was not sent
    std::vector<Cluster> clusters;
};

// ---- Parts ---------------------------------------------------------------------------------------------------------

void PartDescriptor::Link() const { file.Link(); }
// The last release destroys the file and, with it, this part, so neither may be used afterwards.
bool PartDescriptor::Release() const { return file.Release(); }
IFileDescriptor &PartDescriptor::queryFile() { return file; }

// Prefers "@fileCrc" to "@crc". If neither is there, it returns false and leaves `crc` as it was.
bool PartDescriptor::getCrc(unsigned &crc) const
{
    const char *name = properties->queryAttribute("@fileCrc") ? "@fileCrc" : "@crc";
    if (!properties->queryAttribute(name))
        return false;
    // Read with 64 bits because a checksum above 2147483647 does not fit a signed int. The cast
    // also maps a stored -1 to 4294967295.
    crc = unsigned(properties->readInt64(name));
    return true;
}

unsigned PartDescriptor::countCopies() const { return file.countCopies(); }

unsigned PartDescriptor::clusterOfCopy(unsigned copy) const { return file.findCopy(copy).cluster; }

// Combines the path with a machine. A part placed by placePart has its own "@node", which applies
// to copy 0 only; further copies, and parts without it, get their machine from the clusters.
RemoteFilename &PartDescriptor::locateCopy(unsigned copy, RemoteFilename &out) const
{
    StringBuffer path;
    out.set(getLocalPath(path, copy).text());
    if (copy == 0)
        if (const char *node = properties->queryAttribute("@node")) {
            SocketEndpoint endpoint;
            if (!endpoint.set(node))
                throwBadDescription();
            out.setEndpoint(endpoint);
            return out;
        }
    // Without clusters there is no node, and `out` keeps the machine that the path alone gave it.
    if (const SocketEndpoint *node = file.queryNode(number, file.findCopy(copy)))
        out.setEndpoint(*node);
    return out;
}

// A path from placePart is complete, so directory and mask are not applied to it. It holds for
// copy 0 only, just like "@node".
StringBuffer &PartDescriptor::getLocalPath(StringBuffer &out, unsigned copy) const
{
    const char *placed = copy == 0 ? properties->queryAttribute("@path") : nullptr;
    return placed ? out.append(placed) : file.getPath(out, number, file.findCopy(copy));
}

// ---- Files ---------------------------------------------------------------------------------------------------------

FileDescriptor::FileDescriptor(IPropertyTree *taken, bool complete) : tree(taken)
{
    // A tree without the attribute describes one part. The range is checked before the resize, so
    // that a wrong number cannot claim memory for it.
    int64_t count = tree->readInt64("@numparts", 1);
    if (count < 0 || count > maxFileParts)
        throwBadDescription();
    parts.resize(size_t(count));
    for (IPropertyTree &part : eachMatch(*tree, "Part")) {
        int64_t number = part.readInt64("@num");
        if (number < 1 || number > count)
            throwBadDescription();
        parts[number - 1] = std::make_unique<PartDescriptor>(*this, unsigned(number - 1), linked(&part));
    }
    // Creates the parts that the tree does not list. A received file skips this, and its missing
    // parts stay null.
    if (complete)
        setPartCount(unsigned(count));
    addStoredClusters(complete);
}

// Builds `clusters` from the "Cluster" elements of the tree. Only a complete file without such
// elements falls back to the names in "@group". A received one does not need to, because
// writeParts has already turned those names into elements with addresses.
void FileDescriptor::addStoredClusters(bool complete)
{
    // Never returns an empty group: if the lookup throws this exception, finds nothing or finds no
    // nodes, the group consists of this machine.
    auto resolve = [&](const char *name) -> Owned<IGroup> {
        Owned<IGroup> nodes;
        try {
            nodes.take(queryNamedGroupStore().lookup(name));
        } catch (IPilkClient_Exception *e) {
            e->Release();
        }
        // Only other processes know this cluster; the file may still be on this machine.
        if (!nodes || !nodes->ordinality()) {
            SocketEndpoint me = queryMyNode();
            nodes.take(createIGroup(1, &me));
        }
        return nodes;
    };
    for (IPropertyTree &stored : eachMatch(*tree, "Cluster")) {
        Cluster &cluster = clusters.emplace_back();
        cluster.name = stored.queryAttribute("@name");
        cluster.map = ClusterPartDiskMapSpec(stored);
        const char *nodes = stored.queryAttribute("@nodes");
        // Stored addresses come before the name, so the file is still found on its old nodes if
        // the name now stands for others.
        if (nodes && *nodes)
            cluster.nodes.take(createIGroup(nodes, 0));
        if (!cluster.nodes)
            cluster.nodes.take(resolve(cluster.name.get()).detach());
    }
    if (!clusters.empty() || !complete)
        return;
    StringArray names;
    splitList(tree->queryAttribute("@group"), ',', names);
    for (unsigned i = 0; i < names.length(); ++i) {
        Cluster &cluster = clusters.emplace_back();
        cluster.name = names.item(i);
        cluster.nodes.take(resolve(names.item(i)).detach());
    }
}

// Keeps `parts`, the "Part" elements and "@numparts" in step. Going from 3 to 5 adds the numbers 4
// and 5; going from 3 to 1 removes 2 and 3. Pointers to removed parts become invalid even if they
// were linked, because a link holds the file and not the part.
void FileDescriptor::setPartCount(unsigned num)
{
    REQUIRE(num <= maxFileParts);
    // The elements go first, as the resize destroys the descriptors through which they are found.
    // Parts that were not sent have none.
    for (size_t i = num; i < parts.size(); ++i)
        if (parts[i])
            tree->removeChild(&parts[i]->queryProperties());
    parts.resize(num);
    for (unsigned i = 0; i < num; ++i)
        if (!parts[i]) {
            // The tree owns the new element, and the descriptor needs a reference of its own.
            IPropertyTree *part = tree->addChild(nullptr, createPTree("Part"));
            part->writeInt("@num", int(i + 1));
            parts[i] = std::make_unique<PartDescriptor>(*this, i, linked(part));
        }
    tree->writeInt("@numparts", int(num));
}

void FileDescriptor::placePart(unsigned idx, const SocketEndpoint &node, const char *path, IPropertyTree *attributes)
{
    // Takes over the caller's reference at once, so it is released even if the next check fails.
    Owned<IPropertyTree> given(attributes);
    REQUIRE(idx < parts.size());
    IPropertyTree &part = parts[idx]->queryProperties();
    if (given) {
        Owned<IPTreeAttributeIterator> each(given->getAttributes());
        // The number belongs to the position in this file. Copying it from a part of another file
        // would give two parts the same number.
        for (bool more = each->first(); more; more = each->next())
            if (strcmp(each->queryName(), "@num") != 0)
                part.setAttribute(each->queryName(), each->queryValue());
        // Children are added to those already there, so placing a part twice with the same tree
        // doubles them.
        for (IPropertyTree &child : eachMatch(*given, "*"))
            part.addChild(nullptr, linked(&child));
    }
    StringBuffer text;
    // Written after the given attributes, so that the arguments win over a "@node" or "@path" in
    // them.
    part.setAttribute("@node", node.isNull() ? nullptr : node.getEndpointText(text).text());
    part.setAttribute("@path", path);
}

// The counterpart of the constructor of ClusterPartDiskMapSpec: what is written here must be
// readable there. The node list goes in too, so that a reader can do without looking up the name.
IPropertyTree *FileDescriptor::createClusterElement(const Cluster &cluster)
{
    Owned<IPropertyTree> element(createPTree("Cluster"));
    StringBuffer nodes;
    element->setAttribute("@name", cluster.name.get());
    element->setAttribute("@nodes", cluster.nodes->getText(nodes).text());
    element->setAttribute("@baseDir", cluster.map.baseDir.get());
    element->writeInt("@copies", int(cluster.map.copies));
    element->writeInt("@copyOffset", int(cluster.map.copyOffset));
    return element.detach();
}

// The group must have nodes, since copies are spread over their number. Copies of the new cluster
// are numbered after the existing ones, whose numbers stay valid. The caller keeps its own
// reference to the group.
void FileDescriptor::addCluster(IGroup *group, const ClusterPartDiskMapSpec &map, const char *name)
{
    REQUIRE(group && group->ordinality());
    clusters.push_back({Linked(group), map, name});
    tree->addChild(nullptr, createClusterElement(clusters.back()));
}

// A file without clusters has one copy, on this machine.
unsigned FileDescriptor::countCopies() const
{
    unsigned count = 0;
    for (const Cluster &cluster : clusters)
        count += cluster.map.copies;
    return clusters.empty() ? 1 : count;
}

// Copies are numbered through all clusters in order. With clusters of 2 and 1 copies, copy 2 is
// not in the first; 2 - 2 leaves 0, so it is copy 0 of the second.
FileDescriptor::Copy FileDescriptor::findCopy(unsigned copy) const
{
    if (clusters.empty()) { // a node reads the copy of its own replication level
        // Accepts more than countCopies reports, because the number selects one of the four data
        // directories in getPath.
        REQUIRE(copy < 4);
        return {0, copy};
    }
    for (unsigned idx = 0; idx < clusters.size(); ++idx) {
        unsigned copies = clusters[idx].map.copies;
        if (copy < copies)
            return {idx, copy};
        copy -= copies;
    }
    raiseAssertException("copy < countCopies()", __FILE__, __LINE__);
}

// The endpoint belongs to the group of the cluster, so the pointer must not outlive this file.
const SocketEndpoint *FileDescriptor::queryNode(unsigned part, const Copy &copy) const
{
    if (clusters.empty())
        return nullptr;
    const Cluster &cluster = clusters[copy.cluster];
    return &cluster.nodes->queryEndpoint(cluster.map.nodeOf(part, copy.number, cluster.nodes->ordinality()));
}

// Appends directory and file name. An explicit "@directory" holds for every copy, and then the
// copies differ by machine alone. Otherwise the directory follows from the logical name and a
// base: that of the cluster, then that of its storage plane, then the data directory of this
// process.
StringBuffer &FileDescriptor::getPath(StringBuffer &out, unsigned part, const Copy &copy) const
{
    const char *name = queryName();
    const char *directory = tree->queryAttribute("@directory");
    if (directory && *directory) {
        out.append(directory);
        addPathSeparator(out);
    } else {
        const Cluster *cluster = clusters.empty() ? nullptr : &clusters[copy.cluster];
        StringBuffer base(cluster ? cluster->map.baseDir.get() : nullptr);
        if (base.isEmpty() && cluster)
            if (Owned<IPropertyTree> plane{getStoragePlane(cluster->name.get())})
                plane->readText("@directory", base);
        // A cluster may have up to 64 copies, but the levels end at 3, so copy 5 uses the same
        // directory as copy 3.
        if (base.isEmpty())
            base.append(getDataDirectory(std::min(copy.number, 3u)).c_str());
        getLFNDirectoryUsingBaseDir(out, name, base.text());
    }
    const char *mask = tree->queryAttribute("@partmask");
    StringBuffer ownMask;
    if (!mask || !*mask) {
        CDfsLogicalFileName logical;
        // Without a mask the file name comes from the logical name, so a file that has neither
        // cannot have a path.
        if (!logical.setChecked(name))
            throwBadDescription();
        mask = logical.getPartMask(ownMask, countParts()).text();
    }
    // The number of parts can be a piece of each name, so setPartCount has to come before paths
    // are asked for.
    return expandMask(out, mask, part, countParts());
}

// Sends the whole description but only the chosen parts. The temporary tree shares the child
// elements with this file, so it must not be changed beyond its own attributes.
void FileDescriptor::writeParts(MemoryBuffer &out, const UnsignedArray &chosen) const
{
    Owned<IPropertyTree> sent(createPTree("File"));
    Owned<IPTreeAttributeIterator> attributes(tree->getAttributes());
    for (bool more = attributes->first(); more; more = attributes->next())
        sent->setAttribute(attributes->queryName(), attributes->queryValue());
    // The count of the whole file, not of the chosen parts. If part 2 of 10 is sent, the receiver
    // sees "@numparts" 10 and one part with "@num" 3, and can form the same path.
    sent->writeInt("@numparts", int(countParts()));
    for (IPropertyTree &child : eachMatch(*tree, "*"))
        if (strcmp(child.queryName(), "Part") != 0 && strcmp(child.queryName(), "Cluster") != 0)
            sent->addChild(nullptr, linked(&child));
    // Taken from the vector and not from the tree, which has no elements for clusters that came
    // from "@group". The receiver rejects clusters without nodes.
    for (const Cluster &cluster : clusters)
        sent->addChild(nullptr, createClusterElement(cluster));
    for (unsigned number : chosen) {
        REQUIRE(number < parts.size() && parts[number]);
        sent->addChild(nullptr, linked(&parts[number]->queryProperties()));
    }
    serializePTree(sent.get(), out);
}

} // namespace

// Keeps values from a tree in range: a missing or zero "@copies" becomes 1, and 1000 becomes 64.
// Thus each cluster read from a tree has at least one copy.
ClusterPartDiskMapSpec::ClusterPartDiskMapSpec(const IPropertyTree &tree)
    : baseDir(tree.queryAttribute("@baseDir")), copies(unsigned(std::clamp(tree.readInt("@copies", 1), 1, 64))),
      copyOffset(unsigned(std::max(tree.readInt("@copyOffset", 1), 0)))
{
}

IFileDescriptor *createFileDescriptor()
{
    Owned<IPropertyTree> tree(createPTree("File"));
    // Has to be written, because the constructor takes a missing count as one part.
    tree->writeInt("@numparts", 0);
    return createFileDescriptor(tree.detach());
}

IFileDescriptor *createFileDescriptor(IPropertyTree *taken) { return new FileDescriptor(taken, true); }

// Reads what writeParts wrote and appends the parts in the order in which they were sent. Nothing
// is appended if the description is rejected.
void deserializePartFileDescriptors(MemoryBuffer &in, IArrayOf<IPartDescriptor> &parts)
{
    Owned<IPropertyTree> tree;
    try {
        tree.take(deserializePTree(in));
    } catch (IOutOfMemoryException *) {
        // A lack of memory says nothing about the data, so it keeps its own error; other
        // exceptions of this family become a bad description.
        throw;
    } catch (IException *e) {
        e->Release();
        throwBadDescription();
    }
    if (!tree)
        throwBadDescription();
    // Checked before the descriptor is built, since its constructor turns the list into a group. A
    // cluster without a list is refused too, as the constructor would look up its name.
    for (IPropertyTree &cluster : eachMatch(*tree, "Cluster"))
        if (!cluster.queryAttribute("@nodes") || !holdsAddressesOnly(cluster.queryAttribute("@nodes")))
            throwBadDescription();
    UnsignedArray numbers;
    for (IPropertyTree &part : eachMatch(*tree, "Part")) {
        if (!holdsAddressesOnly(part.queryAttribute("@node")))
            throwBadDescription();
        // Collected now because the tree is given away below. A number such as 0 wraps round here,
        // but the constructor rejects it before it is used as an index.
        numbers.append(unsigned(part.readInt("@num") - 1));
    }
    Owned<IFileDescriptor> file(new FileDescriptor(tree.detach(), false));
    // Each part holds a link to the file, which therefore outlives the local reference and is
    // freed with the last part.
    for (unsigned number : numbers)
        parts.append(linked(file->queryPartAt(number)));
}

// Works on a copy, so the caller keeps its tree and later changes do not affect it.
IFileDescriptor *createFileDescriptorFromQuirnXML(IPropertyTree *file) { return createFileDescriptor(copyPTree(file)); }

unsigned getPartPlaneAttr(IPartDescriptor &part, unsigned copy, PlaneAttribute attr, unsigned defaultBytes)
{
    // Indexed by PlaneAttribute, so names and enumeration must have the same order.
    constexpr const char *names[] = {"@blockedRandomIOKB"};
    IFileDescriptor &file = part.queryFile();
    // clusterOfCopy also gives 0 if there are no clusters, and asking for the label of cluster 0
    // would then fail.
    if (!file.countClusters())
        return defaultBytes;
    StringBuffer cluster;
    Owned<IPropertyTree> plane(getStoragePlane(file.getClusterLabel(part.clusterOfCopy(copy), cluster).text()));
    // The plane holds kilobytes and the result is in bytes: 64 becomes 65536. The default is
    // already in bytes and is returned as it is.
    return plane && plane->queryAttribute(names[attr]) ? unsigned(plane->readInt64(names[attr]) * 1024) : defaultBytes;
}

void setExpiryTime(IPropertyTree &props, unsigned days) { props.writeInt("@expireDays", int(days)); }
