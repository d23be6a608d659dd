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

constexpr int errorFileInCatalogue = 4125; // another file has this name

class ICodeContext;
class IDistributedSuperFile;

enum DfsBranch
{
    DXB_PlainFile,
    DXB_SuperFile
};

/// Logical names consist of scopes, separated by "::". Case is ignored. "~name" is absolute, "foreign::store::..."
/// belongs to another store, and "remote::storage::...[@cluster]" is on remote storage. A valid name cannot refer to a
/// file outside its directory.
class CDfsLogicalFileName
{
public:
    /// Never throws. A name that is not valid is kept for messages, but no file is found by it. With `allowOsPath`, a
    /// text with "/" is a physical path and is not changed.
    void set(const char *name, bool removeForeign = false, bool allowOsPath = false);
    bool setChecked(const char *name);               // false: the name is not valid
    const char *get() const { return name.c_str(); } // lower case, without a leading "~"
    bool isValid() const { return valid; }
    bool isOsPath() const { return osPath; }
    bool namesOtherStore() const;
    bool namesRemoteStorage() const;
    StringBuffer &getPartMask(StringBuffer &out, unsigned parts) const; // the last scope and ".%p-of-%n"
    // The path of the file in the store.
    StringBuffer &makeFullnameQuery(StringBuffer &out, DfsBranch branch, bool absolute) const;

private:
    std::string name;
    bool valid = false;
    bool osPath = false;
};

StringBuffer &getLFNDirectoryUsingBaseDir(StringBuffer &out, const char *name, const char *baseDir); // ends with "/"
/// Returns the path of a file that has a single part. If the name has "::" or allowPath is false, it is a logical name
/// (wasDFS). Otherwise it is the path itself. If the name is not valid, this returns false, or throws 4123 without
/// allowPath.
bool makeSinglePhysicalPartName(const char *name, StringBuffer &out, bool allowPath, bool &wasDFS, const char *baseDir);

class IDistributedFile : public IInterface
{
public:
    virtual const char *queryName() = 0;
    virtual IPropertyTree &queryProperties() = 0;
    virtual bool getTime(CDateTime &out) = 0; // in whole seconds; files in the catalogue always have a time
    virtual bool getChecksum(unsigned &out) = 0;
    virtual bool isRestrictedAccess() = 0;
    [[nodiscard]] virtual IFileDescriptor *getDescriptor(const char *cluster = nullptr) = 0; // a new reference
    virtual IDistributedSuperFile *queryAsSuperFile() = 0; // null: this is a plain file
    /// Gives the file a name, an owner and a time. It is not in the catalogue yet.
    virtual void prepare(const char *logicalName, IUserDescriptor *user) = 0;
    /// Throws 4125 if the name is in use. With `overwrite`, the file replaces a plain file, whose parts are then
    /// deleted.
    virtual void publishAs(const char *logicalName, bool overwrite = false) = 0;
    virtual void removeFromCatalogue(unsigned timeoutMs) = 0; // also deletes the parts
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
    IDistributedFile *file; // a prepared file; borrowed
    bool overwrite;         // the same as in publishAs
};
/// Publishes all files in one change, so that readers of the catalogue see all of them or none. Throws 4125 if a name
/// is in use.
void publishTogether(const std::vector<Publication> &files);
/// Returns whether a file of this name was published since this process is connected to the store.
bool isPublishedMeanwhile(const char *name);
/// Deletes from this machine the parts of files that processes on other machines have replaced or removed.
void removeOldParts();

// New data often consists of several files, which a series of processes make from each other. Readers of the catalogue
// must not find new files together with old ones. So these processes leave their files unpublished until all are
// complete.

/// Call this before the process has other threads. From then on, its new files are not added to the catalogue, and it
/// finds unpublished files before those of the catalogue. Its files get the attribute "@madeFrom".
void leaveNewFilesUnpublished(const char *madeFrom);
/// Changes this attribute of new files.
void noteMadeFrom(const std::vector<std::string> &newFiles, const char *madeFrom);
/// Returns the attribute of the file in the catalogue, even if there is a new one of this name. Empty: there is none.
std::string getPublishedNote(const char *name);
/// Replaces the catalogue's files of these names by the new ones, in one change. Names without a new file are ignored.
void publishNewFiles(const std::vector<std::string> &names);
std::vector<std::string> listNewFiles();
void removeNewFiles(const std::vector<std::string> &names);

enum class AccessMode : unsigned // modes with the bit of value 2 write
{
    none = 0,
    read = 1,
    write = 2,
    readRandom = 5,
    readSequential = 9,
    writeSequential = 10
};

/// Groups changes of the catalogue into one commit. If it is released before it is committed, the changes are
/// cancelled.
class IDistributedFileTransaction : public IInterface
{
public:
    virtual void start() = 0;
    virtual void commit() = 0;
    virtual void cancel() = 0;
};
IDistributedFileTransaction *createDistributedFileTransaction();

/// Any thread can use it.
class IDistributedFileDirectory
{
public:
    /// Returns null if the file does not exist, or belongs to another store. Throws if the store cannot be accessed,
    /// and 4124 if the user may not read a restricted file.
    virtual IDistributedFile *lookup(const CDfsLogicalFileName &name, AccessMode mode, bool isPrivilegedUser,
                                     IDistributedFileTransaction *transaction = nullptr) = 0;
    // Takes a reference; the file is not in the catalogue yet.
    virtual IDistributedFile *createFile(IFileDescriptor *desc) = 0;
    /// Makes a superfile of these members, whatever the catalogue says about their names.
    virtual IDistributedFile *createSuperFile(IPropertyTree *taken, const IArrayOf<IDistributedFile> &members) = 0;
    /// `mask` can have "*" and "?". There is one element for each file, with "@name" and the attributes of the file.
    virtual IPTreeIterator *findEntries(const char *mask) = 0;
    // Returns false if there is no such file.
    virtual bool removeFile(const char *name, unsigned timeoutMs) = 0;

protected:
    ~IDistributedFileDirectory() = default;
};
IDistributedFileDirectory &queryDistributedFileDirectory();
[[noreturn]] void throwAccessDenied(const char *file); ///< 4124: only privileged users may read it

/// Returns the first of `num` ids, which the store never uses again. Returns 0 if `num` is 0, or if this process uses
/// no store.
uint64_t getGlobalUniqueIds(unsigned num, SocketEndpoint *server);
