#pragma once

// What the object file of a query has in the section "quirn_steps" if its source lists the steps (querysteps.h).

#include <initializer_list>

struct IHVundArg;
struct IOxtProcess;
class StepInputs;
struct StepInput // a step that another one reads
{
    IHVundArg *(*make)();
    unsigned output;
};

struct StepHelper // its place is the id of its step
{
    IHVundArg *(*make)(const StepHelper &, unsigned number); // null: this id is not that of a step
    unsigned char values[16];                                // of local variables that the source gives the helper
};

struct StepEntry // what the source says, in the same order
{
    enum Type : unsigned
    {
        element,   // of the description: the id of its parent, its name. It gets the id unless that is 0
        attribute, // of the element with this id, or else the latest one: name, value
        kind,      // of a step: `number`, or that for the interface `name` of its helper
        input,     // of a step: the step `other` and its output `number`, or anyOutput
        after,     // of a step: the step `other`, and an event or ""
        xml        // `name` is XML, to be copied
    };
    static constexpr unsigned anyOutput = ~0u;

    Type type;
    unsigned line = 0, id = 0, other = 0, number = 0;
    unsigned name = 0, value = 0; // where these texts begin
};

struct StepTable // the section begins with this; then come the helpers, the entries, and their texts
{
    unsigned numHelpers, numEntries;
    const StepInputs *(*open)(std::initializer_list<StepInput>);
    void (*close)(const StepInputs *);
    IHVundArg *(*makeHelper)(const StepInputs &, const StepTable &, unsigned id, unsigned number);
    IOxtProcess *(*makeProcess)(std::initializer_list<const char *> graphs);
};

struct StepReader // what the step of a library reads, until the library is unloaded
{
    StepReader(const StepTable &table, std::initializer_list<StepInput> steps) : table(table), inputs(table.open(steps))
    {
    }
    ~StepReader() { table.close(inputs); }
    const StepTable &table;
    const StepInputs *const inputs;
};
/// quirnembed writes one for each step, with the steps that it reads: QUIRN_STEP(4, 0, {fAc3, 0})
#define QUIRN_STEP(id, number, ...)                                                                                    \
    extern "C" __attribute__((visibility("default"))) IHVundArg *fAc##id()                                             \
    {                                                                                                                  \
        static const StepReader reader(quirnSteps, {__VA_ARGS__});                                                     \
        return quirnSteps.makeHelper(*reader.inputs, quirnSteps, id, number);                                          \
    }
