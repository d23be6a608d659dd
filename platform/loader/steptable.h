#pragma once

// What the object file of a query has in this section if its source lists the steps (querysteps.h): this table, and
// then the texts that readListedSteps reads. Give the section another name when you change this, because quirncheck
// also reads libraries of other builds.
#define QUIRN_STEP_SECTION "quirn_steps"

#include <initializer_list>

struct IHVundArg;
struct IOxtProcess;

struct StepTable
{
    IHVundArg *(*make)(const StepTable &, unsigned id);
    IOxtProcess *(*makeProcess)(std::initializer_list<const char *> graphs);
};

// quirnembed writes what the engine looks for in the library: QUIRN_GRAPHS("graph1") and a QUIRN_STEP(2) for each step.
// A query with a workflow has a createProcess of its own.
#define QUIRN_GRAPHS(...)                                                                                              \
    extern "C" __attribute__((visibility("hidden"))) const StepTable quirnSteps;                                       \
    extern "C" __attribute__((visibility("default"), weak)) IOxtProcess *createProcess()                               \
    {                                                                                                                  \
        return quirnSteps.makeProcess({__VA_ARGS__});                                                                  \
    }
#define QUIRN_STEP(id)                                                                                                 \
    extern "C" __attribute__((visibility("default"))) IHVundArg *fAc##id() { return quirnSteps.make(quirnSteps, id); }
