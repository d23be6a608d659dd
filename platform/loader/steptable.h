#pragma once

// What the object file of a query has if its source lists the steps (querysteps.h), and what quirnembed makes of it.

#include <atomic>
#include <initializer_list>

struct IHVundArg;
struct IOutputMetaData;
struct IOxtProcess;

struct StepInput // of one step
{
    IHVundArg *(*make)(); // a helper of the step that it reads
    unsigned output;
    std::atomic<IOutputMetaData *> format{nullptr}; // null: nobody has asked for it yet
};

struct StepHelper
{
    // `number` is explained at takeNumber in querysteps.h, and the last of the inputs is empty.
    IHVundArg *(*make)(const StepHelper &, unsigned number, StepInput *inputs);
    unsigned char values[16]; // of local variables that the source gives the helper
};

/// The section "quirn_steps" begins with this. The entries and the texts follow.
struct StepTable
{
    const StepHelper *helpers; // the place is the id of the step
    IOxtProcess *(*makeProcess)(std::initializer_list<const char *> graphs);
    unsigned numEntries;
};

/// What the source says about the steps, in the same order.
struct StepEntry
{
    enum Type : unsigned
    {
        graph,      // id, name
        childQuery, // id, other: its step
        end,        // of the child query
        step,       // id
        kind,       // id, number: the kind
        input,      // id, other: the step that it reads, number: the output of that, or anyOutput
        after,      // id, other: the step that runs before, name: the event
        attribute,  // id, name, value
        option,     // name, value
        library,    // name
        module,     // value: the interface hash. Other queries call this one
        element     // value: XML
    };
    static constexpr unsigned anyOutput = ~0u;

    Type type;
    unsigned line = 0, id = 0, other = 0, number = 0;
    unsigned name = 0, value = 0; // where these texts begin
};

/// Needed once in such a library, and then for each step. A query with a workflow has a createProcess of its own.
#define QUIRN_STEP_PROCESS(...)                                                                                        \
    extern "C" __attribute__((visibility("hidden"))) const StepTable quirnSteps;                                       \
    extern "C" __attribute__((visibility("default"), weak)) IOxtProcess *createProcess()                               \
    {                                                                                                                  \
        return quirnSteps.makeProcess({__VA_ARGS__});                                                                  \
    }
#define QUIRN_STEP_HELPER(id, number, ...)                                                                             \
    extern "C" __attribute__((visibility("default"))) IHVundArg *fAc##id()                                             \
    {                                                                                                                  \
        static StepInput inputs[] = {__VA_ARGS__ __VA_OPT__(, ){nullptr, 0}};                                          \
        return quirnSteps.helpers[id].make(quirnSteps.helpers[id], number, inputs);                                    \
    }
