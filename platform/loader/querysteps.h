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

#include "platform/loader/steptable.h"
#include "platform/runtime/kinds.h"
#include "platform/runtime/runtime.h"

#include <array>
#include <bit>
#include <string_view>
#include <vector>

/// Has a helper of each step that this one reads, because it may own the format of its rows.
class StepWithInputs final : public StepMaker
{
public:
    StepWithInputs(const StepTable &table, unsigned id, std::initializer_list<StepInput> steps)
        : step(reinterpret_cast<const StepHelper *>(&table + 1)[id])
    {
        for (const auto &[make, output] : steps) {
            inputs.emplace_back(make());
            auto *call = dynamic_cast<IHVundLibraryCallArg *>(inputs.back().get());
            formats.push_back(call ? call->queryOutputMeta(output) : inputs.back()->queryOutputMeta());
        }
    }
    IHVundArg *make() const override
    {
        struct Restore
        {
            ~Restore() { current = before; }
            const StepWithInputs *const before;
        } restore{std::exchange(current, this)};
        return step.make(step);
    }
    static IOutputMetaData *findFormat(unsigned input)
    {
        const char *mistake =
            !current ? "Name the format of the rows: only steps in a QUIRN_QUERY know that of their input"
            : input >= current->formats.size()
                ? "The step lacks an input. Write it after a step that returns rows, or after several: inputs(a, b) >>"
            : !current->formats[input]
                ? "Its input has no format: the helper before it has to pass the format of its rows to CVundArgOf"
                : nullptr;
        if (mistake)
            throwError(MSGAUD_user, RtlErrBadLayout, mistake);
        return current->formats[input];
    }

private:
    const StepHelper &step;
    std::vector<Owned<IHVundArg>> inputs;
    std::vector<IOutputMetaData *> formats;
    __attribute__((tls_model("global-dynamic"))) static inline thread_local const StepWithInputs *current = nullptr;
};

/// The format of the rows that a step reads, for the constructor of its helper.
inline GivenFormat formatOfInput(unsigned input = 0) { return StepWithInputs::findFormat(input); }

class QuerySteps
{
public:
    /// One step, or several of which each reads the one before. Keep it if other lines use it.
    class Step
    {
    public:
        /// The first of `readers` reads the rows of this step. After a Split, several can.
        constexpr Step operator>>(const Step &readers) const
        {
            StepHelper &helper = query->helpers[id];
            query->note({StepEntry::input, 0, readers.first, id, helper.isSplit ? helper.number++ : output});
            return {readers.query, first, readers.id};
        }
        /// A certain output of a step that calls a library.
        constexpr Step operator[](unsigned number) const { return {query, first, id, number}; }
        /// If the helper serves several kinds of steps.
        constexpr Step as(VundActivityKind kind) const { return note({StepEntry::kind, 0, id, 0, kind}); }
        /// Runs after `other`, whose rows it does not read, or only if there is a certain event: "failure".
        constexpr Step after(const Step &other, std::string_view event = "") const
        {
            return note({StepEntry::after, 0, id, other.id}, event);
        }
        constexpr Step set(std::string_view attribute, std::string_view value) const
        {
            return note({StepEntry::attribute, 0, id}, attribute, value);
        }
        constexpr Step calls(std::string_view library, std::string_view interfaceHash) const
        {
            query->addNamed("Library", library);
            return set("libname", library).set("_interfaceHash", interfaceHash);
        }
        /// The steps that `list` makes are the child query of this one.
        template <class F> constexpr Step runs(F list) const
        {
            const unsigned outer = query->group;
            query->group = query->addElement("ChildQuery", 0, id);
            query->helpers[id].number = query->group;
            list();
            query->group = outer;
            return *this;
        }
        /// For a step that reads several: inputs(old, added) >> STEPS(Concatenate)
        template <class... Others> friend constexpr auto inputs(const Step &first, const Others &...others)
        {
            return std::array{first, others...};
        }
        template <size_t count>
        friend constexpr Step operator>>(const std::array<Step, count> &steps, const Step &readers)
        {
            for (const Step &step : steps)
                step >> readers;
            return readers;
        }

        QuerySteps *query;
        unsigned first, id, output = 0;

    private:
        constexpr Step note(const StepEntry &entry, std::string_view name = "", std::string_view value = "") const
        {
            query->note(entry, name, value);
            return *this;
        }
    };

    /// What follows is a graph of its own, which runs after the one before.
    constexpr void beginGraph(std::string_view name, unsigned line = __builtin_LINE())
    {
        addNamed("Graph", name, line);
        if (isLibrary)
            note({StepEntry::attribute}, "library", "true");
        group = 0;
        group = addElement("Subgraph", line);
    }
    constexpr void option(std::string_view name, std::string_view value)
    {
        addNamed("Option", name);
        note({StepEntry::attribute}, "value", value);
    }
    /// Other queries call this one as a library. Say this before you list the steps.
    constexpr void serveAsLibrary(std::string_view interfaceHash)
    {
        isLibrary = true;
        addNamed("Application", "LibraryModule");
        note({StepEntry::attribute}, "interfaceHash", interfaceHash);
    }
    /// Adds what has no function here, such as a Workflow.
    constexpr void element(std::string_view xml, unsigned line = __builtin_LINE())
    {
        note({StepEntry::xml, line}, xml);
    }

    template <class F> constexpr Step add(F make, unsigned line) // for STEPS
    {
        if (!group)
            beginGraph("graph1", line);
        const unsigned id = addElement("Activity", line);
        constexpr bool isHelper = requires { static_cast<IHVundArg *>(make()); };
        static_assert(isHelper || !std::is_invocable_v<F>, "This class is no helper: derive it from CVundArgOf");
        if constexpr (isHelper) { // else the compiler has said what is wrong
            using Helper = std::remove_pointer_t<std::invoke_result_t<F>>;
            helpers[id].make = makeHelper<F>;
            helpers[id].isSplit = std::is_base_of_v<IHVundSplitArg, Helper>;
            if constexpr (std::is_base_of_v<IHVundWorkUnitWriteArg, Helper>)
                helpers[id].number = numResults++;
            if constexpr (!std::is_empty_v<F>)
                copyAll(std::bit_cast<Values<F>>(make), helpers[id].values);
            if constexpr (requires { Helper::kind; })
                note({StepEntry::kind, 0, id, 0, Helper::kind});
            else
                note({StepEntry::kind, 0, id}, nameInterface(static_cast<const Helper *>(nullptr)));
        }
        return {this, id, id};
    }
    template <class From, class To> static constexpr void copyAll(const From &from, To &to)
    {
        for (size_t i = 0; i < std::size(from); ++i)
            to[i] = from[i];
    }

    std::vector<StepHelper> helpers{StepHelper{}};
    std::vector<StepEntry> entries;
    std::vector<char> texts{'\0'};

private:
    template <class F> using Values = std::array<unsigned char, sizeof(F)>;

    template <class F> static IHVundArg *makeHelper(const StepHelper &step)
    {
        static_assert(sizeof(F) <= sizeof step.values, "A step can use four local variables of the type int");
        Values<F> values;
        memcpy(values.data(), step.values, sizeof(F));
        auto *helper = std::bit_cast<F>(values)();
        if constexpr (requires { helper->takeNumber(step.number); })
            helper->takeNumber(step.number);
        return helper;
    }
    template <class I> static constexpr std::string_view nameInterface(const CVundArgOf<I> *)
    {
        const std::string_view text = __PRETTY_FUNCTION__; // "... [with I = IHVundLimitArg; ...]"
        const size_t begin = text.find("I = ") + 4;
        return text.substr(begin, text.find_first_of(";]", begin) - begin);
    }
    constexpr unsigned addElement(std::string_view type, unsigned line, unsigned of = 0)
    {
        helpers.push_back({});
        const auto id = unsigned(helpers.size() - 1);
        note({StepEntry::element, line, id, group, of}, type);
        return id;
    }
    constexpr void addNamed(std::string_view type, std::string_view name, unsigned line = 0)
    {
        note({StepEntry::element, line}, type);
        note({StepEntry::attribute}, "name", name);
    }
    constexpr void note(StepEntry entry, std::string_view name = "", std::string_view value = "")
    {
        entry.name = addText(name);
        entry.value = addText(value);
        entries.push_back(entry);
    }
    constexpr unsigned addText(std::string_view text)
    {
        const auto start = unsigned(texts.size());
        texts.insert(texts.end(), text.begin(), text.end());
        texts.push_back('\0');
        return start;
    }

    unsigned numResults = 0;
    unsigned group = 0; // the Subgraph or ChildQuery that the next step is in
    bool isLibrary = false;
};

/// What the compiler leaves in the object file.
template <size_t numHelpers, size_t numEntries, size_t length> struct StepSection
{
    StepTable table = {
        numHelpers, numEntries,
        [](const StepTable &table, unsigned id, std::initializer_list<StepInput> inputs) -> const StepMaker * {
            return new StepWithInputs(table, id, inputs);
        },
        [](std::initializer_list<const char *> graphs) -> IOxtProcess * { return new CVundProcess(graphs); }};
    StepHelper helpers[numHelpers] = {};
    StepEntry entries[numEntries] = {};
    char texts[length] = {};
};

struct QueryStart
{
    template <class F> static constexpr QuerySteps list()
    {
        QuerySteps steps;
        F{}(steps);
        return steps;
    }
    template <class F> consteval auto operator+(F) const
    {
        constexpr std::array sizes = [] {
            const QuerySteps steps = list<F>();
            return std::array{steps.helpers.size(), steps.entries.size(), steps.texts.size()};
        }();
        const QuerySteps steps = list<F>();
        StepSection<sizes[0], sizes[1], sizes[2]> section;
        QuerySteps::copyAll(steps.helpers, section.helpers);
        QuerySteps::copyAll(steps.entries, section.entries);
        QuerySteps::copyAll(steps.texts, section.texts);
        return section;
    }
};

#pragma GCC system_header // so that the compiler does not list these macros with each mistake

// A variable of the block that has the name of a format hides it: -Wshadow says so.
#define QUIRN_QUERY                                                                                                    \
    _Pragma("GCC diagnostic warning \"-Wshadow\"")                                                                     \
        __attribute__((visibility("hidden"), section(QUIRN_STEP_SECTION), used)) inline constexpr auto quirnSteps =    \
            QueryStart() + [](QuerySteps & query)

/// STEPS(CsvRead(...), Sort(...)) makes a step for each helper. Each reads the one before.
#define STEPS(...) (QUIRN_SCAN(QUIRN_SCAN(QUIRN_SCAN(QUIRN_SCAN(QUIRN_EACH(__VA_ARGS__))))))
#define QUIRN_SCAN(...) QUIRN_SCAN2(QUIRN_SCAN2(QUIRN_SCAN2(QUIRN_SCAN2(__VA_ARGS__))))
#define QUIRN_SCAN2(...) __VA_ARGS__
#define QUIRN_EACH(Class, ...)                                                                                         \
    query.add([=] { return rtlShowClass(new Class); }, __LINE__) __VA_OPT__(>> QUIRN_AGAIN QUIRN_NOTHING()(__VA_ARGS__))
#define QUIRN_AGAIN() QUIRN_EACH
#define QUIRN_NOTHING
