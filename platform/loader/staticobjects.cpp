#include "platform/loader/staticobjects.h"
#include "platform/core/caught.h"
#include "platform/loader/resources.h"

#include <algorithm>
#include <link.h>
#include <span>
#include <sys/mman.h>
#include <unistd.h>
#include <utility>

namespace {
using Constructor = void(int, char **, char **);

thread_local StaticObjects *opening = nullptr;

/// The constructors of a library. The system calls them in the order of this table.
class ConstructorTable
{
public:
    explicit ConstructorTable(const void *library) : base(uintptr_t(library))
    {
        const auto &head = *static_cast<const ElfW(Ehdr) *>(library);
        for (const ElfW(Phdr) & segment : std::span(at<const ElfW(Phdr)>(head.e_phoff), head.e_phnum))
            if (segment.p_type == PT_DYNAMIC)
                findEntries(at<const ElfW(Dyn)>(segment.p_vaddr));
            else if (segment.p_type == PT_GNU_RELRO)
                findSealed(segment);
    }
    Constructor **begin() const { return entries; }
    Constructor **end() const { return entries + count; }

    /// Makes the table writable. It is read-only after the system has filled in the addresses.
    bool allow(int access) const { return mprotect(sealed, sealedSize, access) == 0; }

private:
    template <class T> T *at(uintptr_t offset) const { return reinterpret_cast<T *>(base + offset); }
    void findEntries(const ElfW(Dyn) * field)
    {
        for (; field->d_tag != DT_NULL; ++field)
            if (field->d_tag == DT_INIT_ARRAY)
                entries = at<Constructor *>(field->d_un.d_ptr);
            else if (field->d_tag == DT_INIT_ARRAYSZ)
                count = field->d_un.d_val / sizeof(*entries);
    }
    void findSealed(const ElfW(Phdr) & segment) // finds the whole pages of this segment
    {
        const auto page = uintptr_t(sysconf(_SC_PAGESIZE));
        const uintptr_t begin = (base + segment.p_vaddr) / page * page;
        sealed = reinterpret_cast<void *>(begin);
        sealedSize = (base + segment.p_vaddr + segment.p_memsz) / page * page - begin;
    }

    const uintptr_t base;
    Constructor **entries = nullptr;
    size_t count = 0;
    void *sealed = nullptr;
    size_t sealedSize = 0;
};

void callAndCatch(Constructor *construct)
{
    char *none = nullptr;
    try {
        construct(0, &none, environ);
    } catch (...) {
        opening->failure.take(takeCaught());
    }
}
} // namespace

StaticObjects::StaticObjects() : outer(opening) { opening = this; }
StaticObjects::~StaticObjects() { opening = outer; }

void quirnMakeStaticObjects(const void *library, void (*asking)())
{
    if (!opening)
        return;
    const ConstructorTable table(library);
    if (!table.allow(PROT_READ | PROT_WRITE))
        return; // the system calls the constructors
    auto entry = std::find(table.begin(), table.end(), reinterpret_cast<Constructor *>(asking));
    while (++entry < table.end()) {
        Constructor *const construct = std::exchange(*entry, [](int, char **, char **) {});
        if (!opening->failure)
            callAndCatch(construct);
    }
    table.allow(PROT_READ);
}
