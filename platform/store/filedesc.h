// Describes a file: its properties, and where its parts are.
#pragma once
#include "platform/core/buffer.h"
#include "platform/core/containers.h"
#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/io/file.h"
#include "platform/tree/tree.h"

class IFileDescriptor;
class IGroup;

/// Tells where the copies of a part are in a group of nodes.
struct ClusterPartDiskMapSpec
{
    StringAttr baseDir; // null: that of the plane, or else that of the replication level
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
    virtual unsigned queryNumber() const = 0; // counts from 0, over the whole file
    virtual IFileDescriptor &queryFile() = 0;
    /// Has "@size" "@compressedSize" "@modified" "@fileCrc" "@offset" "@local" "@recordCount".
    virtual IPropertyTree &queryProperties() = 0;
    virtual bool getCrc(unsigned &crc) const = 0; // false: it is not known
    virtual unsigned countCopies() const = 0;     // in all clusters; those of the first cluster come first
    virtual unsigned clusterOfCopy(unsigned copy) const = 0;
    virtual RemoteFilename &locateCopy(unsigned copy, RemoteFilename &out) const = 0;
    virtual StringBuffer &getLocalPath(StringBuffer &out, unsigned copy) const = 0;
};

/// One thread builds it. After that, any number of threads can read it.
class IFileDescriptor : public IInterface
{
public:
    virtual unsigned countParts() const = 0;
    virtual IPartDescriptor *queryPartAt(unsigned idx) = 0; // borrowed; null: there is no such part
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
    // "%p" stands for the number of the part, from 1, and "%n" for the number of parts.
    virtual void setMask(const char *mask) = 0;
    virtual void setDirectory(const char *dir) = 0;
    /// Sets the node and path of the part's first copy. Takes ownership of `attributes`; null leaves the properties
    /// unchanged.
    virtual void placePart(unsigned idx, const SocketEndpoint &node, const char *path, IPropertyTree *attributes) = 0;
    // Takes a reference to the group.
    virtual void addCluster(IGroup *group, const ClusterPartDiskMapSpec &map, const char *name = nullptr) = 0;
    [[nodiscard]] virtual IPropertyTree *getTree() const = 0; // a new reference to the "File" element as it is stored
    virtual void writeParts(MemoryBuffer &out, const UnsignedArray &parts) const = 0;
};

constexpr unsigned maxFileParts = 65535;

IFileDescriptor *createFileDescriptor();
IFileDescriptor *createFileDescriptor(IPropertyTree *taken);
/// Appends the parts. They keep their file alive, whose part count and numbering are the sender's. Throws 4122 if the
/// bytes are not valid.
void deserializePartFileDescriptors(MemoryBuffer &in, IArrayOf<IPartDescriptor> &parts);
/// Reads the "File" element of a package, which is borrowed.
IFileDescriptor *createFileDescriptorFromQuirnXML(IPropertyTree *file);

enum PlaneAttribute
{
    BlockedRandomIO // "@blockedRandomIOKB"
};
/// Returns the number of bytes that the plane of the copy's cluster has set, or the default. A setting of 0 is used,
/// too.
unsigned getPartPlaneAttr(IPartDescriptor &part, unsigned copy, PlaneAttribute attr, unsigned defaultBytes);
void setExpiryTime(IPropertyTree &props, unsigned days); // "@expireDays"
