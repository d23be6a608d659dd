// Where the parts of a file lie, and what is known of them.
#pragma once
#include "platform/core/buffer.h"
#include "platform/core/containers.h"
#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/io/file.h"
#include "platform/tree/tree.h"

class IFileDescriptor;
class IGroup;
class INamedGroups;

/// Where the copies of a part lie in a group of nodes.
struct ClusterPartDiskMapSpec
{
    StringAttr baseDir; // null: that of the plane, else of the replication level
    unsigned copies = 1;
    unsigned copyOffset = 1;

    ClusterPartDiskMapSpec() = default;
    explicit ClusterPartDiskMapSpec(const IPropertyTree &tree); // "@baseDir", "@copies", "@copyOffset"
    unsigned nodeOf(unsigned part, unsigned copy, unsigned groupSize) const
    {
        return groupSize ? unsigned((part + uint64_t(copy) * copyOffset) % groupSize) : 0;
    }
};

class IPartDescriptor : public IInterface
{
public:
    virtual unsigned queryNumber() const = 0; // from 0, in the numbering of the whole file
    virtual IFileDescriptor &queryFile() = 0;
    /// "@size" "@compressedSize" "@modified" "@fileCrc" "@offset" "@local" "@recordCount"
    virtual IPropertyTree &queryProperties() = 0;
    virtual bool getCrc(unsigned &crc) const = 0; // false: none is known
    virtual unsigned countCopies() const = 0;     // over all clusters, first cluster first
    virtual unsigned clusterOfCopy(unsigned copy) const = 0;
    virtual RemoteFilename &locateCopy(unsigned copy, RemoteFilename &out) const = 0;
    virtual StringBuffer &getLocalPath(StringBuffer &out, unsigned copy) const = 0;
};

/// Built by one thread, then read by any number.
class IFileDescriptor : public IInterface
{
public:
    virtual unsigned countParts() const = 0;
    virtual IPartDescriptor *queryPartAt(unsigned idx) = 0; // borrowed; null past the end
    virtual IPropertyTree &queryProperties() = 0;
    virtual bool isCompressed() const = 0;       // "@blockCompressed"
    virtual const char *queryKind() const = 0;   // "@kind": "key", "flat", ... or null
    virtual const char *queryFormat() const = 0; // "@format": "csv", "xml", "json", ... or null
    virtual StringBuffer &describe(StringBuffer &out) const = 0;
    virtual unsigned countClusters() const = 0;
    virtual IGroup *queryClusterNodes(unsigned idx) = 0;
    virtual StringBuffer &getClusterLabel(unsigned idx, StringBuffer &out) const = 0;
    virtual void setLogicalName(const char *name) = 0;
    virtual void setPartCount(unsigned num) = 0;
    virtual void setMask(const char *mask) = 0; // "%p": part number from 1, "%n": part count
    virtual void setDirectory(const char *dir) = 0;
    /// Node and path of the part's first copy. Takes the tree over; null: the properties stay.
    virtual void placePart(unsigned idx, const SocketEndpoint &node, const char *path, IPropertyTree *attributes) = 0;
    virtual void addCluster(IGroup *group, const ClusterPartDiskMapSpec &map, const char *name = nullptr) = 0; // links
    [[nodiscard]] virtual IPropertyTree *getTree() const = 0; // new reference; "File" element as stored
    virtual void writeParts(MemoryBuffer &out, const UnsignedArray &parts) const = 0;
};

constexpr unsigned maxFileParts = 65535;

IFileDescriptor *createFileDescriptor();
IFileDescriptor *createFileDescriptor(IPropertyTree *taken);
/// Takes the tree over. `groups` (null: the process's own) tells the nodes of clusters that are stored by name alone.
IFileDescriptor *deserializeFileDescriptorTree(IPropertyTree *taken, INamedGroups *groups, unsigned flags);
/// Appends the parts, which keep their file alive: its part count and numbering are those of the sender. 4122 for bytes
/// that are none.
void deserializePartFileDescriptors(MemoryBuffer &in, IArrayOf<IPartDescriptor> &parts);
/// The "File" element of a package; borrowed.
IFileDescriptor *createFileDescriptorFromQuirnXML(IPropertyTree *file, const char *id);

enum PlaneAttribute
{
    BlockedRandomIO // "@blockedRandomIOKB"
};
/// In bytes, from the plane of the copy's cluster; 0 there counts as given.
unsigned getPartPlaneAttr(IPartDescriptor &part, unsigned copy, PlaneAttribute attr, unsigned defaultBytes);
void setExpiryTime(IPropertyTree &props, unsigned days); // "@expireDays"
