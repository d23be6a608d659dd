#pragma once

// The steps of a query, as its author lists them:
//
//     QUIRN_QUERY
//     {
//         const auto found = STEPS(ByAuthor, Split);
//         found >> STEPS(QueryResult("Books"));
//         found >> STEPS(Totals(total), QueryResult("Total"));
//     };
//
// The compiler runs this code, and leaves in the object file what it says. From this, quirnembed makes the workunit,
// and the functions that export the helpers. The steps are activities 2, 3 and so on, in the order in which the code
// makes them.

#include "platform/core/atend.h"
#include "platform/loader/steptable.h"
#include "platform/runtime/kinds.h"
#include "platform/runtime/runtime.h"

#include <algorithm>
#include <array>
#include <bit>
#include <string_view>
#include <vector>

struct StepHelper // what the library knows of a step
{
    IHVundArg *(*make)(const StepHelper &) = nullptr;
    IOutputMetaData *(*findFormat)(const StepHelper &, unsigned output) = nullptr;
    unsigned char values[16] = {}; // of local variables that the source gives the helper
    unsigned number = 0;           // of its result or child query; for a Split, how many steps read it
    bool isSplit = false;
    struct
    {
        int distance; // to the step that it reads, in the same array; 0: none
        unsigned output;
    } inputs[2] = {};
    /// The step whose helper is being made.
    __attribute__((tls_model("global-dynamic"))) static inline thread_local const StepHelper *current = nullptr;
};

/// The format of the rows that a step reads, for the constructor of its helper.
inline GivenFormat formatOfInput(unsigned input = 0)
{
    const auto refuse = [](const char *mistake) { throwError(MSGAUD_user, RtlErrBadLayout, mistake); };
    const StepHelper *const step = StepHelper::current;
    if (!step)
        refuse("Name the format of the rows: only steps in a QUIRN_QUERY know that of their input");
    const auto [distance, output] = step->inputs[input];
    if (!distance)
        refuse("The step lacks an input. Write it after a step that returns rows, or after several: inputs(a, b) >>");
    IOutputMetaData *const format = step[distance].findFormat(step[distance], output);
    if (!format)
        refuse("Its input has no format: the helper before it has to pass the format of its rows to CVundArgOf");
    return format;
}

/// True if T has an entersLoop that is never called, because its getFlags is that of the interface.
template <class T>
concept hasIdleEntersLoop = requires
{
    requires !std::is_same_v<decltype(&T::entersLoop), decltype(&IHVundLoopArg::entersLoop)>;
    requires std::is_same_v<decltype(&T::getFlags), decltype(&IHVundLoopArg::getFlags)>;
};

class QuerySteps
{
    template <class F> using Bytes = std::array<unsigned char, sizeof(F)>;
    /// Whether the object file can hold the local variables in F. The compiler knows neither the bytes of a pointer nor
    /// those between variables of different sizes.
    template <class F> static constexpr bool isStorable = std::is_empty_v<F> || requires
    {
        typename std::enable_if_t<sizeof(F) <= sizeof StepHelper::values &&
                                  !std::ranges::count(std::bit_cast<Bytes<F>>(std::bit_cast<F>(Bytes<F>{})), 1)>;
    };

    // These templates come first, because clang has to know them before the functions that call them.
    /// Adds an element from its XML. `place` is where it belongs.
    constexpr void add(unsigned line, unsigned id, const auto &place, std::string_view xml)
    {
        writeRecord(line, id, place, xml);
    }
    /// Sets an attribute of the element `id`. 0 is the latest element without an id.
    constexpr void set(unsigned id, std::string_view name, const auto &...value) { writeRecord(0, id, name, value...); }
    /// Line 0 stands for an attribute.
    constexpr void writeRecord(unsigned line, unsigned id, const auto &name, const auto &...value)
    {
        const auto add = [this](const auto &...parts) { (write(parts), ..., text.push_back('\0')); };
        add(line);
        add(id);
        add(name);
        add(value...);
    }
    constexpr void write(std::string_view part) { text.insert(text.end(), part.begin(), part.end()); }
    constexpr void write(unsigned number)
    {
        if (number > 9)
            write(number / 10);
        text.push_back(char('0' + number % 10));
    }

public:
    template <class F> constexpr explicit QuerySteps(F list) { list(*this); }

    /// One step, or several of which each reads the one before. Keep it if other lines use it.
    class Step
    {
        constexpr Step note(std::string_view attribute, const auto &...value) const
        {
            query->set(id, attribute, value...);
            return *this;
        }

    public:
        /// The first of `readers` reads the rows of this step. After a Split, several can.
        constexpr Step operator>>(const Step &readers) const
        {
            StepHelper &helper = query->helpers[id], &reader = query->helpers[readers.first];
            const unsigned from = helper.isSplit ? helper.number++ : output;
            if (auto &input = reader.inputs[reader.inputs[0].distance ? 1 : 0]; !input.distance)
                input = {int(id) - int(readers.first), from};
            query->set(readers.first, "in", id, ":", from);
            return {readers.query, first, readers.id};
        }
        /// A certain output of a step that calls a library.
        constexpr Step operator[](unsigned number) const { return {query, first, id, number}; }
        constexpr Step set(std::string_view attribute, std::string_view value) const { return note(attribute, value); }
        /// If the helper serves several kinds of steps.
        constexpr Step as(VundActivityKind kind) const { return note("kind", kind); }
        /// Runs after `other`, whose rows it does not read, or only if there is a certain event: "failure".
        constexpr Step after(const Step &other, std::string_view event = "0") const
        {
            return note("after", other.id, ":", event);
        }
        constexpr Step calls(std::string_view library, std::string_view interfaceHash) const
        {
            query->addNamed("<Library/>", library);
            return set("libname", library).set("_interfaceHash", interfaceHash);
        }
        /// The steps that `list` makes are the child query of this one.
        template <class F> constexpr Step runs(F list, unsigned line = __builtin_LINE()) const
        {
            const unsigned outer = query->group;
            query->group = query->helpers[id].number = query->addElement("<ChildQuery/>", line);
            query->set(query->group, "of", id);
            list();
            query->group = outer;
            return *this;
        }
        /// For a step that reads several: inputs(old, added) >> STEPS(Concatenate)
        friend constexpr auto inputs(const auto &...steps) { return std::array{steps...}; }
        template <size_t count>
        friend constexpr Step operator>>(const std::array<Step, count> &steps, const Step &readers)
        {
            for (const Step &step : steps)
                step >> readers;
            return readers;
        }

        QuerySteps *query;
        unsigned first, id, output = 0;
    };

    /// What follows is a graph of its own, which runs after the one before.
    constexpr void beginGraph(std::string_view name, unsigned line = __builtin_LINE())
    {
        addNamed("<Graph/>", name, line);
        if (isLibrary)
            set(0, "library", "true");
        group = 0;
        group = addElement("<Subgraph/>", line);
    }
    constexpr void option(std::string_view name, std::string_view value, unsigned line = __builtin_LINE())
    {
        addNamed("<Option/>", name, line);
        set(0, "value", value);
    }
    /// Other queries call this one as a library. Say this before you list the steps.
    constexpr void serveAsLibrary(std::string_view interfaceHash)
    {
        isLibrary = true;
        addNamed("<Application/>", "LibraryModule");
        set(0, "interfaceHash", interfaceHash);
    }
    /// Adds what has no function here, such as a Workflow.
    constexpr void element(std::string_view xml, unsigned line = __builtin_LINE()) { add(line, 0, "Query", xml); }

    template <class F> constexpr Step add(F make, unsigned line) // for STEPS
    {
        if (!group)
            beginGraph("graph1", line);
        const unsigned id = addElement("<Activity/>", line);
        constexpr bool isHelper = requires { static_cast<IHVundArg *>(make()); };
        static_assert(isHelper || !std::is_invocable_v<F>, "This class is no helper: derive it from CVundArgOf");
        if constexpr (isHelper) { // else the compiler has said what is wrong
            using Helper = std::remove_pointer_t<std::invoke_result_t<F>>;
            helpers[id].isSplit = std::is_base_of_v<IHVundSplitArg, Helper>;
            helpers[id].number = std::is_base_of_v<IHVundWorkUnitWriteArg, Helper> ? numResults++ : 0;
            static_assert(!hasIdleEntersLoop<Helper>, "entersLoop is only called if the helper also has "
                                                      "unsigned getFlags() override { return LFfiltered; }");
            static_assert(isStorable<F>, "A step can use up to four local variables of the type int. "
                                         "Define others, such as texts, above QUIRN_QUERY");
            if constexpr (isStorable<F>)
                helpers[id].make = makeHelper<F>;
            if constexpr (isStorable<F> && !std::is_empty_v<F>)
                std::ranges::copy(std::bit_cast<Bytes<F>>(make), helpers[id].values);
            set(id, "kind", nameInterface(static_cast<const Helper *>(nullptr)));
            if constexpr (requires { Helper::kind; })
                set(id, "kind", Helper::kind);
        }
        return {this, id, id};
    }

    std::vector<StepHelper> helpers{StepHelper{}}; // by the ids of their steps
    std::vector<char> text;                        // see readListedSteps

private:
    template <class F> static IHVundArg *makeHelper(const StepHelper &step)
    {
        const AtEnd restore([outer = std::exchange(StepHelper::current, &step)] { StepHelper::current = outer; });
        Bytes<F> values;
        memcpy(values.data(), step.values, sizeof(F));
        auto *helper = std::bit_cast<F>(values)();
        if constexpr (requires { helper->takeNumber(step.number); })
            helper->takeNumber(step.number);
        return helper;
    }
    template <class I> static constexpr std::string_view nameInterface(const CVundArgOf<I> *)
    {
        const std::string_view text = __PRETTY_FUNCTION__; // "... [with I = IHVundLimitArg; ...]"
        const size_t begin = text.find("= IHVund") + 8;
        return text.substr(begin, text.find("Arg", begin) - begin);
    }
    constexpr unsigned addElement(std::string_view xml, unsigned line)
    {
        helpers.push_back({});
        const auto id = unsigned(helpers.size() - 1);
        add(line, id, group, xml);
        set(id, "id", id);
        return id;
    }
    constexpr void addNamed(std::string_view xml, std::string_view name, unsigned line = 1)
    {
        element(xml, line);
        set(0, "name", name);
    }

    unsigned numResults = 0;
    unsigned group = 0; // the Subgraph or ChildQuery that the next step is in
    bool isLibrary = false;
};

/// What the compiler leaves in the object file. F is the code that lists the steps.
template <class F> struct StepSection : StepTable
{
    consteval StepSection(F list) : StepTable{makeHelper, makeProcess}
    {
        const QuerySteps steps(list);
        std::copy(steps.text.begin(), steps.text.end(), text);
        std::copy(steps.helpers.begin(), steps.helpers.end(), helpers);
        [this]<size_t... ids>(std::index_sequence<ids...>) { ((helpers[ids].findFormat = findFormat<ids>), ...); }
        (std::make_index_sequence<sizes[1]>());
    }
    static IHVundArg *makeHelper(const StepTable &table, unsigned id)
    {
        const StepHelper &step = static_cast<const StepSection &>(table).helpers[id];
        return step.make(step);
    }
    /// Requests do not look for formats again. A helper of the step is kept, because it may own the format of its rows.
    template <size_t id> static IOutputMetaData *findFormat(const StepHelper &step, unsigned output)
    {
        static const Owned<IHVundArg> kept(step.make(step));
        static auto *const call = dynamic_cast<IHVundLibraryCallArg *>(kept.get());
        static IOutputMetaData *const format = kept->queryOutputMeta();
        return call ? call->queryOutputMeta(output) : format;
    }
    static IOxtProcess *makeProcess(std::initializer_list<const char *> graphs) { return new CVundProcess(graphs); }

    static constexpr std::array sizes = [] {
        const QuerySteps steps(F{});
        return std::array{steps.text.size(), steps.helpers.size()};
    }();
    char text[sizes[0] + 1] = {};
    StepHelper helpers[sizes[1]] = {};
};

// The compiler says this name if the list of steps is within a class, because the } of the class is missing.
template <class F> struct A_brace_is_missing_above : StepSection<F>
{
    consteval A_brace_is_missing_above(F list) : StepSection<F>(list) {}
};

#pragma GCC system_header // so that the compiler does not list these macros with each mistake

#define QUIRN_QUERY                                                                                                    \
    __attribute__((visibility("hidden"), section(QUIRN_STEP_SECTION),                                                  \
                   used)) inline const A_brace_is_missing_above quirnSteps = [](QuerySteps & query)

/// STEPS(CsvRead(...), Sort(...)) makes a step for each helper. Each reads the one before.
#define STEPS(...) (QUIRN_SCAN(QUIRN_SCAN(QUIRN_SCAN(QUIRN_SCAN(QUIRN_EACH(__VA_ARGS__))))))
#define QUIRN_SCAN(...) QUIRN_SCAN2(QUIRN_SCAN2(QUIRN_SCAN2(QUIRN_SCAN2(__VA_ARGS__))))
#define QUIRN_SCAN2(...) QUIRN_SCAN3(QUIRN_SCAN3(QUIRN_SCAN3(QUIRN_SCAN3(__VA_ARGS__))))
#define QUIRN_SCAN3(...) __VA_ARGS__
#define QUIRN_EACH(Class, ...)                                                                                         \
    query.add(                                                                                                         \
        [=] {                                                                                                          \
            static_assert(sizeof(Class));                                                                              \
            return rtlShowClass(new Class);                                                                            \
        },                                                                                                             \
        __LINE__) __VA_OPT__(>> QUIRN_HAS_TOO_MANY_STEPS QUIRN_NOTHING()(__VA_ARGS__))
#define QUIRN_HAS_TOO_MANY_STEPS() QUIRN_EACH
#define QUIRN_NOTHING
