#pragma once

// What the object file of a query has in this section if its source lists the steps (querysteps.h). Give the section
// another name when you change these structures, because quirncheck also reads libraries of earlier builds.
#define QUIRN_STEP_SECTION "quirn_steps2"

#include <initializer_list>

struct IHVundArg;
struct IOxtProcess;

struct StepInput // a step that another one reads
{
    IHVundArg *(*make)();
    unsigned output;
};

struct StepHelper // its place is the id of its step
{
    IHVundArg *(*make)(const StepHelper &); // null: this id is not that of a step
    unsigned char values[16];               // of local variables that the source gives the helper
    unsigned number;                        // of its result or child query; for a Split, how many steps read it
    bool isSplit;
};

struct StepEntry // what the source says, in the same order
{
    enum Type : unsigned
    {
        element,   // of the description: the id of its parent, its name. It gets the id unless that is 0
        attribute, // of the element with this id, or else the latest one: name, value
        kind,      // of a step: `number`, or that for the interface `name` of its helper
        input,     // of a step: the step `other` and its output `number`
        after,     // of a step: the step `other`, and an event or ""
        xml        // `name` is XML, to be copied
    };
    Type type;
    unsigned line = 0, id = 0, other = 0, number = 0;
    unsigned name = 0, value = 0; // where these texts begin
};

struct StepMaker // makes the helpers of a step
{
    virtual ~StepMaker() = default;
    virtual IHVundArg *make() const = 0;
};

struct StepTable // the section begins with this; then come the helpers, the entries, and their texts
{
    unsigned numHelpers, numEntries;
    const StepMaker *(*open)(const StepTable &, unsigned id, std::initializer_list<StepInput>);
    IOxtProcess *(*makeProcess)(std::initializer_list<const char *> graphs);
};

struct KeptStep // until the library is unloaded
{
    ~KeptStep() { delete maker; }
    const StepMaker *const maker;
};
/// quirnembed writes one for each step, with the steps that it reads: QUIRN_STEP(4, {fAc3, 0})
#define QUIRN_STEP(id, ...)                                                                                            \
    extern "C" __attribute__((visibility("default"))) IHVundArg *fAc##id()                                             \
    {                                                                                                                  \
        static const KeptStep step{quirnSteps.open(quirnSteps, id, {__VA_ARGS__})};                                    \
        return step.maker->make();                                                                                     \
    }
