#include "kzn/kznplan/silenthelper.h"

#ifdef QUIRN_DEBUG

#include "platform/runtime/helperbase.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <cxxabi.h>
#include <execinfo.h>
#include <iterator>
#include <new>
#include <typeinfo>
#include <utility>
#include <vector>

// An object calls its virtual functions through tables to which it points, one for each of its interfaces. A silent
// helper points to copies of these tables, in which all functions that may depend on the run end the process. gcc and
// clang lay out objects in this way on all systems for which we build.

namespace {

using Function = void (*)();

/// The functions of IHVundArg, in their order.
enum Slot
{
    releaseSlot = 1,
    createSlot = 4,
    startSlot = 5,
    numCommonSlots = 10
};

struct SilentTable
{
    const Function *original;
    SilentTable *next; // another table of the same helper, for its interface at `place`
    void *place;
    // The rest has the layout that the compiler uses. Objects point to `slots`.
    ptrdiff_t offsetToTop;
    const std::type_info *type;
    Function slots[128];
};

const Function *&tableOf(void *object) { return *static_cast<const Function **>(object); }

SilentTable &silentTableOf(void *object)
{
    return *reinterpret_cast<SilentTable *>(reinterpret_cast<uintptr_t>(tableOf(object)) -
                                            offsetof(SilentTable, slots));
}

[[noreturn]] void endProcess(void *object)
{
    const char *name = silentTableOf(object).type->name();
    fprintf(stderr,
            "The helper %s was called before its onStart, so it does not know the request's parameters yet. Call it "
            "after the activity has started\n",
            abi::__cxa_demangle(name, nullptr, nullptr, nullptr));
    void *frames[30];
    backtrace_symbols_fd(frames, backtrace(frames, int(std::size(frames))), fileno(stderr));
    abort();
}

void silence(IHVundArg &helper);

void restore(SilentTable *table)
{
    while (table) {
        tableOf(table->place) = table->original;
        delete std::exchange(table, table->next);
    }
}

void wake(IHVundArg &helper) { restore(&silentTableOf(&helper)); }

bool releaseSilent(IHVundArg *helper)
{
    wake(*helper);
    return helper->Release();
}

void createSilent(IHVundArg *helper, ICodeContext *context, IHVundArg *colocalParent, MemoryBuffer *extra)
{
    wake(*helper);
    helper->onCreate(context, colocalParent, extra);
    silence(*helper);
}

void startSilent(IHVundArg *helper, const byte *parentExtract, MemoryBuffer *extra)
{
    wake(*helper);
    helper->onStart(parentExtract, extra);
}

/// Finds the places where an object has its interfaces of helpers. Each interface begins with the address of its table.
void findInterfaces(const std::type_info &type, char *object, std::vector<void *> &found)
{
    if (strstr(type.name(), "IHVund") == type.name() + 2 && // after the length of the name
        std::find(found.begin(), found.end(), object) == found.end())
        found.push_back(object);
    if (auto *single = dynamic_cast<const abi::__si_class_type_info *>(&type))
        findInterfaces(*single->__base_type, object, found);
    if (auto *several = dynamic_cast<const abi::__vmi_class_type_info *>(&type))
        for (unsigned i = 0; i < several->__base_count; ++i)
            findInterfaces(*several->__base_info[i].__base_type, object + several->__base_info[i].__offset(), found);
}

SilentTable *replaceTable(void *place, SilentTable *next)
{
    const Function *original = tableOf(place);
    const auto *before = reinterpret_cast<const void *const *>(original);
    auto *table = new SilentTable{
        original, next, place, ptrdiff_t(before[-2]), static_cast<const std::type_info *>(before[-1]), {}};
    std::fill(std::begin(table->slots), std::end(table->slots), reinterpret_cast<Function>(endProcess));
    tableOf(place) = table->slots;
    return table;
}

/// If there is no memory for the tables, the helper stays as it is.
void silence(IHVundArg &helper)
{
    SilentTable *table = nullptr;
    try {
        std::vector<void *> interfaces;
        findInterfaces(typeid(helper), static_cast<char *>(dynamic_cast<void *>(&helper)), interfaces);
        for (void *place : interfaces)
            if (place != &helper)
                table = replaceTable(place, table);
        table = replaceTable(&helper, table);
    } catch (const std::bad_alloc &) {
        return restore(table);
    }
    std::copy_n(table->original, int(numCommonSlots), table->slots);
    table->slots[releaseSlot] = reinterpret_cast<Function>(releaseSilent);
    table->slots[createSlot] = reinterpret_cast<Function>(createSilent);
    table->slots[startSlot] = reinterpret_cast<Function>(startSilent);
}

bool isSilent(IHVundArg &helper) { return tableOf(&helper)[startSlot] == reinterpret_cast<Function>(startSilent); }

} // namespace

IHVundArg *silentUntilStart(IHVundArg *made)
{
    silence(*made);
    return made;
}

EarlyUse::EarlyUse(IHVundArg &borrowed) : helper(isSilent(borrowed) ? &borrowed : nullptr)
{
    if (helper)
        wake(*helper);
}

EarlyUse::~EarlyUse()
{
    if (helper)
        silence(*helper);
}

#endif
