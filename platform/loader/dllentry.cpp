#include "platform/loader/dllentry.h"
#include "platform/core/containers.h"
#include "platform/core/process.h"
#include "platform/loader/elffile.h"
#include "platform/loader/filenames.h"
#include "platform/loader/manifest.h"
#include "platform/loader/resources.h"
#include "platform/loader/staticobjects.h"
#include "platform/threads/lock.h"
#include "platform/tree/xml.h"
#include "platform/workunit/workunit.h"

#include <dlfcn.h>
#include <filesystem>
#include <link.h>
#include <memory>

namespace {
constexpr const char *workunitType = "WORKUNIT";
constexpr const char *dataType = "DATA";

class CorruptDllException final : public CInterfaceOf<ICorruptDllException>
{
public:
    CorruptDllException(const char *name, const char *reason)
    {
        text.append("Query library ").append(name).append(" is damaged: ").append(reason);
    }
    int errorCode() const override { return DllErrDamaged; }
    StringBuffer &errorMessage(StringBuffer &out) const override { return out.append(text); }
    MessageAudience errorAudience() const override { return MSGAUD_operator; }

private:
    StringBuffer text;
};

/// The address range of an object in memory.
struct Mapping
{
    explicit Mapping(const link_map &object) : base(object.l_addr)
    {
        auto visit = [](dl_phdr_info *info, size_t, void *context) {
            Mapping &self = *static_cast<Mapping *>(context);
            if (info->dlpi_addr != self.base || self.end)
                return 0;
            for (unsigned i = 0; i < info->dlpi_phnum; i++)
                if (const auto &segment = info->dlpi_phdr[i]; segment.p_type == PT_LOAD) {
                    self.begin = std::min<uintptr_t>(self.begin, self.base + segment.p_vaddr);
                    self.end = std::max<uintptr_t>(self.end, self.base + segment.p_vaddr + segment.p_memsz);
                }
            return 1;
        };
        dl_iterate_phdr(visit, this);
    }
    bool holds(const void *from, const void *to) const
    {
        return uintptr_t(from) >= begin && uintptr_t(from) <= uintptr_t(to) && uintptr_t(to) <= end;
    }
    bool holds(const void *place) const { return holds(place, static_cast<const char *>(place) + 1); }
    bool holdsText(const char *text) const { return holds(text) && memchr(text, 0, end - uintptr_t(text)); }

    uintptr_t base;
    uintptr_t begin = UINTPTR_MAX;
    uintptr_t end = 0;
};

/// Held while a library is opened or closed. Otherwise one library may get the memory of another that is being closed,
/// and the thread sanitizer would report a race.
CriticalSection loaderCrit;

struct HandleCloser
{
    void operator()(void *handle) const
    {
        LockScope block(loaderCrit);
        dlclose(handle);
    }
};
using Handle = std::unique_ptr<void, HandleCloser>;

const link_map &queryObject(void *handle)
{
    link_map *object = nullptr;
    REQUIRE(dlinfo(handle, RTLD_DI_LINKMAP, &object) == 0);
    return *object;
}

class LoadedDll final : public CInterfaceOf<ILoadedDllEntry>
{
public:
    LoadedDll(Handle &&opened, const char *name, const char *path)
        : handle(std::move(opened)), mapping(queryObject(handle.get())), name(name), path(path),
          resources(static_cast<const QueryResource *>(getEntry("quirnQueryResources")))
    {
        checkResources();
    }

    void *getEntry(const char *symbol) const override
    {
        // The system also searches the libraries that the object depends on, so the symbol may belong to one of these.
        void *found = dlsym(handle.get(), symbol);
        return found && mapping.holds(found) ? found : nullptr;
    }
    const char *queryName() const override { return name.get(); }
    const char *queryPath() const override { return path.get(); }
    bool getResource(size_t &length, const void *&data, const char *type, unsigned id) const override
    {
        for (const QueryResource *at = resources; at && at->type; at++)
            if (at->id == id && !strcmp(at->type, type)) {
                length = size_t(at->end - at->begin);
                data = at->begin;
                return true;
            }
        return false;
    }
    const char *loadResource(unsigned id) const override
    {
        size_t length;
        const void *data;
        return getResource(length, data, dataType, id) ? static_cast<const char *>(data) : nullptr;
    }
    bool getManifestFiles(const char *type, const char *uniqueName, const char *tempDir,
                          StringArray &out) const override
    {
        ManifestDirectory directory(tempDir, uniqueName);
        bool any = false;
        for (const QueryResource *at = resources; at && at->type; at++)
            if (at->name && !strcmp(at->type, type)) {
                directory.add(at->name, size_t(at->end - at->begin), at->begin, out);
                any = true;
            }
        return any;
    }

private:
    void checkResources() const
    {
        for (const QueryResource *at = resources; at; at++) {
            if (!mapping.holds(at, at + 1))
                throw new CorruptDllException(name.get(), "its table of resources has no end");
            if (!at->type)
                return;
            bool isSound = mapping.holdsText(at->type) && (!at->name || mapping.holdsText(at->name)) &&
                           mapping.holds(at->begin, at->end) && mapping.holds(at->end) && !*at->end;
            if (!isSound)
                throw new CorruptDllException(name.get(), "its table of resources is broken");
        }
    }

    Handle handle;
    Mapping mapping;
    StringAttr name;
    StringAttr path;
    const QueryResource *resources; // null: the library has none
};

Handle openObject(const char *path, const char *name)
{
    LockScope block(loaderCrit);
    Handle handle;
    StaticObjects objects;
    handle.reset(dlopen(path, RTLD_NOW | RTLD_LOCAL));
    if (dynamic_cast<IOutOfMemoryException *>(objects.failure.get()))
        throw objects.failure.detach();
    StringBuffer reason;
    if (objects.failure || !handle)
        throwErrorf(MSGAUD_operator, DllErrCannotLoad, "Cannot load query library %s: %s", name,
                    objects.failure ? objects.failure->errorMessage(reason).text() : dlerror());
    return handle;
}

std::filesystem::path resolved(const char *path)
{
    std::error_code missing;
    return std::filesystem::canonical(path, missing);
}

bool isRunningProgram(const char *name, const std::filesystem::path &program)
{
    return !strcmp(name, program_invocation_name) || program == name || program.filename() == name ||
           resolved(name) == program;
}
} // namespace

std::string ownInterface() { return std::string(libraryInterface) + queryBuildVersion(); }

bool fitsInterface(const std::string &library, const std::string &node)
{
    const size_t number = node.find(',');
    return number != node.npos && library.compare(0, number, node, 0, number) == 0 && library[number] == ',' &&
           strverscmp(library.c_str(), node.c_str()) <= 0;
}

ILoadedDllEntry *openDllEntry(const char *path, const char *name)
{
    StringBuffer damage, interface;
    if (!checkSharedObjectFile(path, damage, interface))
        throw new CorruptDllException(name, damage.text());
    if (interface.isEmpty())
        throwErrorf(MSGAUD_operator, DllErrCannotLoad, "%s is a shared library, but has no query", name);
    if (!fitsInterface(interface.text(), ownInterface()))
        throwErrorf(MSGAUD_operator, DllErrOtherHeaders,
                    "Query library %s was built for another version of Quirn: build the query again and publish it",
                    name);
    // The system would search for a name without a separator in other directories.
    const std::string fullPath = resolved(path);
    if (fullPath.empty()) // an empty name would open this program
        throwErrorf(MSGAUD_operator, DllErrCannotLoad, "Cannot load query library %s: its path cannot be resolved",
                    name);
    return new LoadedDll(openObject(fullPath.c_str(), name), name, fullPath.c_str());
}

ILoadedDllEntry *createDllEntry(const char *path) { return openDllEntry(path, sanitizeSourceFile(path)); }

ILoadedDllEntry *createExeDllEntry(const char *name)
{
    std::filesystem::path program = resolved("/proc/self/exe");
    if (!isRunningProgram(name, program))
        return openDllEntry(name, name);
    return new LoadedDll(Handle(dlopen(nullptr, RTLD_NOW)), name, program.c_str());
}

bool containsEmbeddedWorkUnit(const ILoadedDllEntry *entry)
{
    size_t length;
    const void *data;
    return entry && entry->getResource(length, data, workunitType, 1);
}

IWorkUnit *createLocalWorkUnit(const ILoadedDllEntry *entry)
{
    size_t length;
    const void *data;
    if (!entry->getResource(length, data, workunitType, 1))
        return nullptr;
    REQUIRE(length <= UINT32_MAX);
    Owned<IPropertyTree> workunit(
        createPTreeFromXMLString(size32_t(length), static_cast<const char *>(data), ipt_none, ptr_ignoreWhiteSpace));
    noteFileNames(*workunit, *entry);
    return createLocalWorkUnit(workunit.detach());
}
