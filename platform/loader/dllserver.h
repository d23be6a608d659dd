#pragma once

// Query libraries are shared objects. They have the helpers of a query and, as resources, its workunit and data.

#include "platform/core/buffer.h"
#include "platform/core/error.h"
#include "platform/core/refcount.h"
#include <string>

class IConstWorkUnit;
class IDllEntry;
class IFileIO;
class IIterator;
class IPropertyTree;
class IWorkUnit;
class StoreWrites;
class StringArray;

enum DllLocationType
{
    DllLocationNowhere = 0,
    DllLocationAnywhere = 1,
    DllLocationLocal = 2,
    DllLocationDirectory = 3
};

enum DllError : int
{
    DllErrOtherHeaders = 1411, // the same number as for other parts that do not fit together
    DllErrDamaged = 4161,
    DllErrCannotLoad = 4162,
    DllErrManifestName = 4163,
    DllErrInvalidName = 4164,
    DllErrNotFound = 4165
};

/// The file is not a valid query library. If a symbol or a dependency is missing, another error is thrown, because the
/// file itself may be valid.
class ICorruptDllException : public IException
{
};

/// Any thread may use an entry. The library stays loaded as long as its entry exists. So release helpers, formats and
/// callbacks that come from the library before the entry.
class ILoadedDllEntry : public IInterface
{
public:
    virtual void *getEntry(const char *symbol) const = 0; // null: this object does not export the symbol itself
    /// Returns the name by which the library was requested, or the file name without its directory. It is the same on
    /// all nodes.
    virtual const char *queryName() const = 0;
    virtual const char *queryPath() const = 0;
    /// Returns a pointer into the library. Without a name, this is the first resource of the type and id.
    virtual bool getResource(size_t &length, const void *&data, const char *type, unsigned id) const = 0;
    virtual const char *loadResource(unsigned id) const = 0; // type "DATA"; ends with a zero byte; null: there is none
    /// Writes the named resources of a type to files in `tempDir`/`uniqueName`, once for each unique name, and appends
    /// their paths. Returns true if there are any.
    virtual bool getManifestFiles(const char *type, const char *uniqueName, const char *tempDir,
                                  StringArray &out) const = 0;
};
ILoadedDllEntry *createDllEntry(const char *path);
/// Returns the running program if `name` is its path, file name or argv[0]. Otherwise opens a program or library of
/// this name.
ILoadedDllEntry *createExeDllEntry(const char *name);
bool containsEmbeddedWorkUnit(const ILoadedDllEntry *entry); // null returns false
/// Returns a new workunit, or null if the library does not contain one.
IWorkUnit *createLocalWorkUnit(const ILoadedDllEntry *entry);

/// Finds libraries by name. The engine has an implementation of its own that only supports loadDll.
class IDllServer : public IInterface // the order of the operations is fixed
{
public:
    virtual IIterator *createDllIterator() = 0;
    virtual void ensureAvailable(const char *name, DllLocationType location) = 0;
    virtual void getDll(const char *name, MemoryBuffer &dllText) = 0;
    virtual IDllEntry *getEntry(const char *name) = 0;
    virtual bool isAvailable(const char *name) = 0;
    virtual ILoadedDllEntry *loadDll(const char *name, DllLocationType location) = 0;
    virtual ILoadedDllEntry *loadDllResources(const char *name, DllLocationType location) = 0;
    virtual void removeDll(const char *name, bool removeDlls, bool removeDirectory) = 0;
    virtual void registerDll(const char *name, const char *kind, const char *dllPath) = 0;
    virtual IDllEntry *createEntry(IPropertyTree *owner, IPropertyTree *entry) = 0;
    virtual void getLibrary(const char *name, MemoryBuffer &dllText) = 0;
    virtual void getLocalLibraryName(const char *name, StringBuffer &libraryName) = 0;
};
void initDllServer(const char *localRootDir); // the directory for libraries that are fetched; may be called again
/// Returns the library server of this process. A library is identified only by its name: files in the directory are
/// never compared with the store.
IDllServer &queryDllServer();
/// Replaces the local copy by the published library of this name. Returns false, and changes nothing, if there is none.
bool refetchDll(const char *name);
/// Removes the local copies of published libraries that are not in use. They can be fetched again.
void removeFetchedDlls(bool (*isInUse)(const char *name));

// Names come from workunits, query sets and the store, and the files are opened as code. So names are checked.

bool isPlainDllName(const char *name); // no separator, no "..", no leading "."
void allowDllPath(const char *path);   // allows a path that was given by the user who started the process
// A library made by the program itself; takes a reference; null removes it.
void registerBuiltinDll(const char *name, ILoadedDllEntry *entry);

/// Returns the path of the entry "Dlls/Dll[@name='...']" in the cluster store. It has @path, where the library was
/// published from, and @hash. Change it only with updateStore. "DllFiles/Dll[@name='...']" has the file itself, for
/// machines that do not share a disk.
std::string entryOfDll(const char *name, const char *collection = "Dlls");
/// Sets the entry, and adds the file to the other writes of the same change. `kind` is "query".
void setDll(IPropertyTree &entry, StoreWrites &more, const char *name, const char *kind, const char *path,
            const StringBuffer &bytes);
StringBuffer hashOfDll(const StringBuffer &bytes); // the value of @hash
