// Logical file names, and the catalogue of files in the cluster store.
#pragma once
#include "platform/core/clock.h"
#include "platform/core/containers.h"
#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/store/filedesc.h"
#include "platform/store/store.h"
#include <string>
#include <vector>

constexpr int errorFileInCatalogue = 4125; // another file has that name

class ICodeContext;
class IDistributedSuperFile;

enum DfsBranch
{
    DXB_PlainFile,
    DXB_SuperFile
};

/// Scopes joined by "::", without regard to case. "~name" is absolute, "foreign::store::..." is another store's,
/// "remote::storage::...[@cluster]" lies on remote storage. A valid name cannot leave its directory.
class CDfsLogicalFileName
{
public:
    /// Never throws; a name that is not valid is kept for messages, and found nowhere. allowOsPath: a text with "/" is
    /// a physical path, kept as it is.
    void set(const char *name, bool removeForeign = false, bool allowOsPath = false);
    bool setChecked(const char *name);               // false: invalid
    const char *get() const { return name.c_str(); } // lower case, without a leading "~"
    bool isValid() const { return valid; }
    bool isOsPath() const { return osPath; }
    bool namesOtherStore() const;
    bool namesRemoteStorage() const;
    StringBuffer &getPartMask(StringBuffer &out, unsigned parts) const; // last scope + ".%p-of-%n"
    StringBuffer &makeFullnameQuery(StringBuffer &out, DfsBranch branch, bool absolute) const; // path in the store

private:
    std::string name;
    bool valid = false;
    bool osPath = false;
};

StringBuffer &getLFNDirectoryUsingBaseDir(StringBuffer &out, const char *name, const char *baseDir); // ends in "/"
/// Where the one part of a file of that name lies. With "::", or without allowPath, the name is a logical one (wasDFS);
/// else it is the path itself. False, or 4123 without allowPath, when it is not valid.
bool makeSinglePhysicalPartName(const char *name, StringBuffer &out, bool allowPath, bool &wasDFS, const char *baseDir);

class IDistributedFile : public IInterface
{
public:
    virtual const char *queryName() = 0;
    virtual IPropertyTree &queryProperties() = 0;
    virtual bool getTime(CDateTime &out) = 0; // whole seconds; files of the catalogue always have one
    virtual bool getChecksum(unsigned &out) = 0;
    virtual bool isRestrictedAccess() = 0;
    [[nodiscard]] virtual IFileDescriptor *getDescriptor(const char *cluster = nullptr) = 0; // new reference
    virtual IDistributedSuperFile *queryAsSuperFile() = 0;                                   // null for a plain file
    /// From then on it has that name, its owner and a time, but is not in the catalogue yet.
    virtual void prepare(const char *logicalName, IUserDescriptor *user) = 0;
    /// 4125 when the name is taken. `overwrite`: it takes the place of a plain file, whose parts go afterwards.
    virtual void publishAs(const char *logicalName, IUserDescriptor *user, bool overwrite = false) = 0;
    virtual void removeFromCatalogue(unsigned timeoutMs, IUserDescriptor *user) = 0; // and deletes the parts
};
class IDistributedSuperFile : public IDistributedFile
{
public:
    virtual unsigned numSubFiles(bool throughNested) = 0;
    [[nodiscard]] virtual IDistributedFile *getSubFile(unsigned idx,
                                                       bool throughNested) = 0; // new reference, in the order stored
};

struct Publication
{
    IDistributedFile *file; // prepared; borrowed
    bool overwrite;         // as for publishAs
};
/// As one change: who looks at the catalogue sees all of them or none. 4125 when one of the names is taken.
void publishTogether(const std::vector<Publication> &files);
/// Removes from this machine the parts of files that processes on other machines have replaced or deleted.
void removeOldParts();

// New data often consists of several files, which one process after another makes from each other. Readers of the
// catalogue must not find new files beside old ones. So these processes keep their files apart until all are there.

/// Call it before the process has other threads. Then its files do not enter the catalogue, and it finds the files that
/// are kept apart before those of the catalogue. Its files get the attribute "@madeFrom".
void keepNewFilesApart(const char *madeFrom);
/// As one change, they take the places of the files that have these names. A name that nothing new has is left out.
void publishNewFiles(const std::vector<std::string> &names);
std::vector<std::string> listNewFiles();
void removeNewFiles(const std::vector<std::string> &names);

class ISimpleSuperFileEnquiry : public IInterface
{
public:
    virtual unsigned numSubFiles() const = 0;
    virtual bool getSubFileName(unsigned num, StringBuffer &name) const = 0;
    virtual unsigned findSubName(const char *subname) const = 0; // NotFound = none
    virtual unsigned getContents(StringArray &contents) const = 0;
};

enum class AccessMode : unsigned // the bit of value 2 writes
{
    none = 0,
    read = 1,
    write = 2,
    readRandom = 5,
    readSequential = 9,
    writeSequential = 10
};

/// Groups changes of the catalogue into one commit. Released while started: cancelled.
class IDistributedFileTransaction : public IInterface
{
public:
    virtual void start() = 0;
    virtual void commit() = 0;
    virtual void cancel() = 0;
};
IDistributedFileTransaction *createDistributedFileTransaction(IUserDescriptor *user, ICodeContext *ctx);

/// For any thread.
class IDistributedFileDirectory
{
public:
    /// Null: it does not exist, or is another store's. A store that cannot be asked is an exception. 4124 for a
    /// restricted file without the privilege. timeoutMs 0: no limit.
    virtual IDistributedFile *lookup(const CDfsLogicalFileName &name, IUserDescriptor *user, AccessMode mode, bool hold,
                                     bool lockSuperOwner, IDistributedFileTransaction *transaction,
                                     bool isPrivilegedUser, unsigned timeoutMs) = 0;
    virtual IDistributedFile *createFile(IFileDescriptor *desc) = 0; // links; not yet in the catalogue
    /// "*" and "?" match; one element for each file with "@name" and the attributes of the file.
    virtual IPTreeIterator *findEntries(const char *mask, IUserDescriptor *user) = 0;
    virtual bool removeFile(const char *name, IUserDescriptor *user, unsigned timeoutMs) = 0; // false: none there

protected:
    ~IDistributedFileDirectory() = default;
};
IDistributedFileDirectory &queryDistributedFileDirectory();

/// The first of so many ids, which the store never gives again; 0 when num is 0 or there is no store.
uint64_t getGlobalUniqueIds(unsigned num, SocketEndpoint *server);
