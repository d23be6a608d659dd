#pragma once

// Query libraries: shared objects that hold a query's helpers and, as resources, its workunit and data.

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
    DllErrOtherHeaders = 1411, // as for other parts that do not fit each other
    DllErrDamaged = 4161,
    DllErrCannotLoad = 4162,
    DllErrManifestName = 4163,
    DllErrInvalidName = 4164,
    DllErrNotFound = 4165
};

/// The file is no sound query library. A missing symbol or dependency is another error: the file itself may be good.
class ICorruptDllException : public IException
{
};

/// Any thread. The library stays loaded while the entry lives: helpers, formats and callbacks made from it go first.
class ILoadedDllEntry : public IInterface
{
public:
    virtual void *getEntry(const char *symbol) const = 0; // exported by this very object; null if none
    /// The name under which it was asked for, or the file name without its directory. Equal on all nodes.
    virtual const char *queryName() const = 0;
    virtual const char *queryPath() const = 0;
    /// In place. Without a name the first of that type and id.
    virtual bool getResource(size_t &length, const void *&data, const char *type, unsigned id) const = 0;
    virtual const char *loadResource(unsigned id) const = 0; // type "DATA"; zero-terminated; null if none
    /// Writes the named resources of a type below `tempDir`/`uniqueName`, once for each unique name, and appends their
    /// paths. True when there are any.
    virtual bool getManifestFiles(const char *type, const char *uniqueName, const char *tempDir,
                                  StringArray &out) const = 0;
};
/// Opens a file. (path, false, null, false) is the only form used.
ILoadedDllEntry *createDllEntry(const char *path, bool isGlobal, const IFileIO *contents, bool resourcesOnly);
/// The running program when that is its path, file name or argv[0]; else a program or library file of that name.
ILoadedDllEntry *createExeDllEntry(const char *name);
bool containsEmbeddedWorkUnit(const ILoadedDllEntry *entry); // null: false
/// New; null when the library embeds none.
IWorkUnit *createLocalWorkUnit(const ILoadedDllEntry *entry);

/// Finds libraries by name. The engine has one of its own, which offers loadDll alone.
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
void initDllServer(const char *localRootDir); // directory into which libraries are fetched; repeatable
/// The platform's. A library is known by its name alone: what is in the directory is never compared with the store.
IDllServer &queryDllServer();
/// Replaces the copy here by the published library of that name. False, and nothing has changed, when there is none.
bool refetchDll(const char *name);
/// Removes the copies here of published libraries, but those in use. They can be fetched again.
void removeFetchedDlls(bool (*isInUse)(const char *name));
void closeDllServer(); // gives up the cluster store; repeatable

// Names come from workunits, query sets and the store, and are opened as code.

bool isPlainDllName(const char *name);                             // no separator, no "..", no leading "."
void allowDllPath(const char *path);                               // one named by whoever started the process
void registerBuiltinDll(const char *name, ILoadedDllEntry *entry); // a library made in the program; links, null removes

/// "Dlls/Dll[@name='...']" in the cluster store: @path, where it was published from, and @hash. Who changes it does so
/// by updateStore. "DllFiles/Dll[@name='...']" holds the file itself where machines share no disk.
std::string entryOfDll(const char *name, const char *collection = "Dlls");
/// Sets the first, and adds the second to what is written with it. Kind: "query".
void setDll(IPropertyTree &entry, StoreWrites &more, const char *name, const char *kind, const char *path,
            const StringBuffer &bytes);
