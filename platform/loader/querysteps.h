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
// The compiler runs this code, and leaves in the object file what it says. From this, quirnembed makes the workunit.
// The steps are activities 2, 3 and so on, in the order in which the code makes them.

#include "platform/loader/steptable.h"
#include "platform/runtime/kinds.h"
#include "platform/runtime/runtime.h"

#include <array>
#include <bit>
#include <string_view>
#include <vector>

/// The helper that a thread is making, if a QUIRN_QUERY lists its step.
class StepInMaking
{
public:
    explicit StepInMaking(StepInput *inputs) : outer(std::exchange(current, inputs)) {}
    ~StepInMaking() { current = outer; }
    StepInMaking(const StepInMaking &) = delete;

    static IOutputMetaData *findFormat(unsigned input)
    {
        StepInput *at = current;
        for (unsigned i = 0; at && at->make && i < input; ++i)
            ++at;
        if (!at || !at->make)
            throwError(MSGAUD_user, RtlErrBadLayout,
                       at ? "The step has no input: another step has to read its rows"
                          : "Name the format of the rows: only steps in a QUIRN_QUERY know that of their input");
        IOutputMetaData *format = at->format;
        return format ? format : at->format = askInput(*at);
    }

private:
    static IOutputMetaData *askInput(const StepInput &input)
    {
        static Kept kept;
        const Owned<IHVundArg> helper(input.make());
        auto *call = dynamic_cast<IHVundLibraryCallArg *>(helper.get());
        IOutputMetaData *format = call ? call->queryOutputMeta(input.output) : helper->queryOutputMeta();
        auto *newest = new Kept::Entry{Linked<IOutputMetaData>(format), kept.newest};
        while (!kept.newest.compare_exchange_weak(newest->older, newest)) {
        }
        return format;
    }
    struct Kept // until the library is unloaded
    {
        struct Entry
        {
            const Linked<IOutputMetaData> format;
            Entry *older;
        };
        ~Kept()
        {
            while (Entry *entry = newest) {
                newest = entry->older;
                delete entry;
            }
        }
        std::atomic<Entry *> newest{nullptr};
    };

    __attribute__((tls_model("global-dynamic"))) static inline thread_local StepInput *current = nullptr;
    StepInput *const outer;
};

/// The format of the rows that a step reads, for the constructor of its helper.
inline GivenFormat formatOfInput(unsigned input = 0) { return StepInMaking::findFormat(input); }

/// The kind of a step follows from its helper.
namespace HelperKinds {
template <class I> I *interfaceOf(const CVundArgOf<I> *);

template <class I> consteval std::string_view nameOf()
{
    const std::string_view text = __PRETTY_FUNCTION__; // "... [with I = IHVundLimitArg; ...]"
    const size_t begin = text.find("I = ") + 4;
    return text.substr(begin, text.find_first_of(";]", begin) - begin);
}
/// Is `kind` "limit", and `interface` "IHVundLimitArg"?
constexpr bool hasNameOf(std::string_view kind, std::string_view interface)
{
    const std::string_view name = interface.substr(6, interface.size() - 9);
    for (size_t i = 0; i < name.size(); ++i)
        if (i == kind.size() || kind[i] != (name[i] | ' '))
            return false;
    return kind.size() == name.size();
}
/// Returns the kind that the interface is for. If there are several, it is the one with the name of the interface, or
/// else VAKnone.
constexpr VundActivityKind find(std::string_view interface)
{
#define QUIRN_KIND(name, inputs, rows, groups, Interface, ...) {#name, #Interface},
    constexpr std::string_view kinds[][2] = {ACTIVITY_KINDS(QUIRN_KIND)};
#undef QUIRN_KIND
    unsigned count = 0, last = VAKnone;
    for (unsigned kind = 0; kind < VAKlast && interface != "IHVundArg"; ++kind) {
        if (kinds[kind][1] != interface)
            continue;
        if (hasNameOf(kinds[kind][0], interface))
            return VundActivityKind(kind);
        last = kind;
        ++count;
    }
    return count == 1 ? VundActivityKind(last) : VAKnone;
}
template <class Helper> constexpr VundActivityKind kindOf()
{
    if constexpr (requires { Helper::kind; })
        return Helper::kind;
    else
        return find(nameOf<std::remove_pointer_t<decltype(interfaceOf(static_cast<const Helper *>(nullptr)))>>());
}
} // namespace HelperKinds

/// Copies as much as both have. The compiler runs a loop sooner than std::copy.
template <class From, class To> constexpr void copyAll(const From &from, To &to)
{
    for (size_t i = 0; i < std::min(std::size(from), std::size(to)); ++i)
        to[i] = from[i];
}

class QuerySteps
{
public:
    /// One step, or several of which each reads the one before. Keep it if other lines use it.
    class Step
    {
    public:
        constexpr Step(QuerySteps &query, unsigned first, unsigned id, unsigned output = StepEntry::anyOutput)
            : query(&query), first(first), id(id), output(output)
        {
        }
        /// The first of `readers` reads the rows of this step. After a Split, several can.
        constexpr Step operator>>(const Step &readers) const
        {
            query->note({StepEntry::input, 0, readers.first, id, output});
            return {*query, first, readers.id};
        }
        /// A certain output of a step that calls a library.
        constexpr Step operator[](unsigned number) const { return {*query, first, id, number}; }
        /// If the helper serves several kinds of steps.
        constexpr Step as(VundActivityKind kind) const { return note({StepEntry::kind, 0, id, 0, unsigned(kind)}); }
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
            query->note({StepEntry::library}, library);
            return set("libname", library).set("_interfaceHash", interfaceHash);
        }
        /// The steps that `list` makes are the child query of this one.
        template <class F> constexpr Step runs(F list) const
        {
            query->note({StepEntry::childQuery, 0, query->takeId(), id});
            list();
            return note({StepEntry::end});
        }
        /// For a step that reads several: inputs(old, added) >> STEPS(Concatenate)
        template <class... Others> friend constexpr auto inputs(const Step &first, const Others &...others)
        {
            return Inputs<1 + sizeof...(others)>{{first, others...}};
        }

    private:
        constexpr Step note(StepEntry entry, std::string_view name = "", std::string_view value = "") const
        {
            query->note(entry, name, value);
            return *this;
        }

        QuerySteps *query;
        unsigned first, id, output;
    };

    template <size_t count> struct Inputs
    {
        constexpr Step operator>>(const Step &readers) const
        {
            for (const Step &step : steps)
                step >> readers;
            return readers;
        }
        const Step steps[count];
    };

    /// What follows is a graph of its own, which runs after the one before.
    constexpr void beginGraph(std::string_view name, unsigned line = __builtin_LINE())
    {
        note({StepEntry::graph, line, takeId()}, name);
    }
    constexpr void option(std::string_view name, std::string_view value) { note({StepEntry::option}, name, value); }
    /// Other queries call this one as a library.
    constexpr void serveAsLibrary(std::string_view interfaceHash) { note({StepEntry::module}, "", interfaceHash); }
    /// Adds what has no function here, such as a Workflow.
    constexpr void element(std::string_view xml, unsigned line = __builtin_LINE())
    {
        note({StepEntry::element, line}, "", xml);
    }

    template <class F> constexpr Step add(F make, unsigned line) // for STEPS
    {
        if (helpers.size() == 1)
            beginGraph("graph1", line);
        const unsigned id = takeId();
        note({StepEntry::step, line, id});
        if constexpr (std::is_invocable_v<F>) { // else the compiler has said what is wrong with the helper
            helpers[id].make = makeHelper<F>;
            if constexpr (!std::is_empty_v<F>)
                copyAll(std::bit_cast<Values<F>>(make), helpers[id].values);
            note({StepEntry::kind, 0, id, 0, HelperKinds::kindOf<std::remove_pointer_t<std::invoke_result_t<F>>>()});
        }
        return {*this, id, id};
    }

private:
    template <class F> friend struct QueryTable;
    template <class F> using Values = std::array<unsigned char, sizeof(F)>;

    template <class F> static IHVundArg *makeHelper(const StepHelper &step, unsigned number, StepInput *inputs)
    {
        static_assert(sizeof(F) <= sizeof step.values, "A step can use four local variables of the type int");
        Values<F> values;
        copyAll(step.values, values);
        const StepInMaking making(inputs);
        auto *helper = std::bit_cast<F>(values)();
        // The number of the step's result or child query, or the number of steps that read it.
        if constexpr (requires { helper->takeNumber(number); })
            helper->takeNumber(number);
        return helper;
    }
    constexpr unsigned takeId()
    {
        helpers.push_back({});
        return unsigned(helpers.size() - 1);
    }
    constexpr void note(StepEntry entry, std::string_view name = "", std::string_view value = "")
    {
        entry.name = addText(name);
        entry.value = addText(value);
        entries.push_back(entry);
    }
    constexpr unsigned addText(std::string_view text)
    {
        if (text.empty())
            return 0;
        const auto start = unsigned(texts.size());
        texts.insert(texts.end(), text.begin(), text.end());
        texts.push_back('\0');
        return start;
    }

    std::vector<StepHelper> helpers{StepHelper{}};
    std::vector<StepEntry> entries;
    std::vector<char> texts{'\0'};
};

/// What the compiler makes of the code `F`, which lists the steps.
template <class F> struct QueryTable
{
    static constexpr QuerySteps list()
    {
        QuerySteps steps;
        F{}(steps);
        return steps;
    }
    static constexpr std::array<size_t, 3> sizes = [] {
        const QuerySteps steps = list();
        return std::array{steps.helpers.size(), steps.entries.size(), steps.texts.size()};
    }();
    struct Content
    {
        StepHelper helpers[sizes[0]];
        StepEntry entries[sizes[1]];
        char texts[sizes[2]];
    };
    static constexpr Content content = [] {
        const QuerySteps steps = list();
        Content all{};
        copyAll(steps.helpers, all.helpers);
        copyAll(steps.entries, all.entries);
        copyAll(steps.texts, all.texts);
        return all;
    }();
    static IOxtProcess *makeProcess(std::initializer_list<const char *> graphs) { return new CVundProcess(graphs); }
};

struct QueryStart
{
    template <size_t numEntries, size_t length> struct Section
    {
        StepTable table;
        StepEntry entries[numEntries];
        char texts[length];
    };
    template <class F> consteval auto operator+(F) const
    {
        using Table = QueryTable<F>;
        Section<Table::sizes[1], Table::sizes[2]> section{
            {Table::content.helpers, Table::makeProcess, unsigned(Table::sizes[1])}, {}, {}};
        copyAll(Table::content.entries, section.entries);
        copyAll(Table::content.texts, section.texts);
        return section;
    }
};

#pragma GCC system_header // so that the compiler does not list these macros with each mistake

// A variable of the block that has the name of a format hides it: -Wshadow says so.
#define QUIRN_QUERY                                                                                                    \
    _Pragma("GCC diagnostic warning \"-Wshadow\"")                                                                     \
        __attribute__((visibility("hidden"), section("quirn_steps"), used)) inline constexpr auto quirnSteps =         \
            QueryStart() + [](QuerySteps & query)

/// STEPS(CsvRead(...), Sort(...)) makes a step for each helper. Each reads the one before.
#define STEPS(...) (QUIRN_SCAN(QUIRN_SCAN(QUIRN_SCAN(QUIRN_SCAN(QUIRN_EACH(__VA_ARGS__))))))
#define QUIRN_SCAN(...) QUIRN_SCAN2(QUIRN_SCAN2(QUIRN_SCAN2(QUIRN_SCAN2(__VA_ARGS__))))
#define QUIRN_SCAN2(...) __VA_ARGS__
#define QUIRN_EACH(Class, ...)                                                                                         \
    query.add([=] { return rtlShowClass(new Class); }, __LINE__) __VA_OPT__(>> QUIRN_AGAIN QUIRN_NOTHING()(__VA_ARGS__))
#define QUIRN_AGAIN() QUIRN_EACH
#define QUIRN_NOTHING
