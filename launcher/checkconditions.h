#pragma once

// Checks what only the query's own code knows: whether the conditions of reads and keyed joins name fields that exist,
// and whether the rows that it writes have the format that the helper has named. The code is called as for a request
// without parameters, and for one that has them all, with a row without values. This happens in a separate process,
// because the code may need things that only exist in a real run. If it fails in another way, or needs much time or
// memory, the result is unknown.

#include "launcher/askapart.h"
#include "platform/core/error.h"
#include "platform/runtime/activities.h"
#include "platform/runtime/contextbases.h"
#include "platform/runtime/firstrow.h"
#include "platform/runtime/rawrows.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/runtime/rowwriter.h"

#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <map>
#include <string>
#include <sys/resource.h>
#include <sys/time.h>
#include <unistd.h>

class ConditionCheck
{
public:
    /// Returns what is wrong. Empty: no mistake was found. `parent` is the format of the row that the steps of a child
    /// query get as their parentExtract, or null.
    static std::string findMistake(HelperFactory create, IOutputMetaData *parent)
    {
        return askApart([create, parent] {
            becomeHarmless();
            return findIn(parent, [create](const Given &given) { askFor(create, given); });
        });
    }
    static bool makesRows(const IHVundArg &helper) // so that findMistakeInRow can be asked about them
    {
        return dynamic_cast<const IHVundProjectArg *>(&helper) || dynamic_cast<const IHVundCountProjectArg *>(&helper);
    }
    /// The formats of the rows that its child query returns, by the numbers of the results.
    using ChildFormats = std::map<unsigned, IOutputMetaData *>;
    /// Returns what is wrong with the row that it makes of one of its input.
    static std::string findMistakeInRow(HelperFactory create, IOutputMetaData *input, IOutputMetaData *parent,
                                        const ChildFormats &children)
    {
        return askApart([create, input, parent, &children] {
            becomeHarmless();
            constexpr rlimit none{0, 0}; // the code cannot open files or connections
            setrlimit(RLIMIT_NOFILE, &none);
            return findIn(parent, [=, &children](const Given &given) { makeRow(create, input, children, given); });
        });
    }

private:
    static constexpr const char *noRow = "There is no row of \""; // a RowFormat says this of a null

    struct Given
    {
        const char *value; // of all parameters
        const byte *parentRow;
    };
    /// All parameters of the request have the same value, which is empty or a number.
    struct Request : CRefusingCodeContext
    {
        explicit Request(const char *value) : value(value) {}
        void getResultString(unsigned &length, char *&text, const char *, unsigned) override
        {
            length = unsigned(strlen(value));
            text = rtlCopyText(value);
        }
        bool getResultBool(const char *, unsigned) override { return *value; }
        IVundChildGraph *resolveChildQuery(int64_t, IHVundArg *) override { return new EmptyGraph; }
        const char *const value;
    };
    /// Results without rows. Each has an address of its own, by which it is known in the row that the helper makes.
    struct EmptyResults : CInterfaceOf<IOxtGraphResults>
    {
        static constexpr unsigned most = 64;
        static inline const byte *places[most];

        void getLinkedResult(unsigned &count, const byte **&rows, unsigned id) override
        {
            count = 0;
            rows = id < most ? places + id : nullptr;
        }
        void getDictionaryResult(unsigned &, const byte **&, unsigned) override { throwUnexpectedCall("dictionary"); }
        const void *getLinkedRowResult(unsigned) override { throwUnexpectedCall("row"); }
    };
    struct EmptyGraph : CInterfaceOf<IVundChildGraph>
    {
        IOxtGraphResults *evaluate(unsigned, const byte *) override { return new EmptyResults; }
    };
    static void checkRowsOfChildren(const RtlDynRow &made, const ChildFormats &children)
    {
        const RtlRecord &record = made.queryRecord();
        for (unsigned i = 0; i < record.countFields(); ++i) {
            if (record.typeOf(i).kind != RtlTypeKind::dataset)
                continue;
            const byte **rows;
            memcpy(&rows, made.queryField(i) + sizeof(uint32_t), sizeof(rows));
            if (rows < EmptyResults::places || rows >= std::end(EmptyResults::places))
                continue; // they are not from the child query
            const auto found = children.find(unsigned(rows - EmptyResults::places));
            IOutputMetaData *const wanted = record.typeOf(i).child.get();
            if (found != children.end() && !rtlSameRows(found->second, wanted))
                throwErrorf(MSGAUD_user, RtlErrBadLayout,
                            "The field %s has rows of \"%s\", but the code of the helper puts rows of \"%s\" into it",
                            record.nameOf(i), rtlLayoutText(wanted), rtlLayoutText(found->second));
        }
    }
    struct Taker : IIndexReadContext
    {
        void append(IKeySegmentMonitor *) override {}
        void append(FFoption, const IFieldFilter *taken) override { taken->Release(); }
        void append(const RtlRecord &, const FieldRanges &) override {}
    };

    /// If the query's code crashes or never returns, this process ends silently.
    static void becomeHarmless()
    {
        constexpr unsigned patienceSeconds = 5; // for code that waits
        constexpr itimerval processorTime{{}, {0, 100000}};
        constexpr rlim_t moreMemory = 64 << 20;
        const rlimit none{0, 0}, memory{getAddressSpace() + moreMemory, RLIM_INFINITY};
        setrlimit(RLIMIT_CORE, &none);
        setrlimit(RLIMIT_AS, &memory);
        for (int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT, SIGALRM, SIGPROF})
            ::signal(signal, SIG_DFL);
        setitimer(ITIMER_PROF, &processorTime, nullptr);
        alarm(patienceSeconds);
        const int nowhere = open("/dev/null", O_WRONLY);
        dup2(nowhere, STDOUT_FILENO);
        dup2(nowhere, STDERR_FILENO);
    }
    static rlim_t getAddressSpace()
    {
        rlim_t pages = 0;
        std::ifstream("/proc/self/statm") >> pages;
        return pages * rlim_t(sysconf(_SC_PAGESIZE));
    }
    /// As in a real request, the conditions are only asked for if they can be met.
    template <class Read> static void askFor(Read &read, Taker &taker)
    {
        if (read.canMatchAny())
            read.createSegmentMonitors(&taker);
    }
    /// Returns the text of a failure that does not depend on the request.
    template <class Ask> static std::string findIn(const byte *parentRow, Ask ask)
    {
        constexpr const char *anyNumber = "739";
        for (const char *value : {"", anyNumber})
            try {
                ask(Given{value, parentRow});
            } catch (IException *e) {
                StringBuffer text;
                e->errorMessage(text);
                const bool isOfRequest = *value && strstr(text.text(), value); // it may name a field
                for (const char *mistake :
                     {noRow, "there is no field", "so it has no range of numbers", "the code of the helper"})
                    if (!isOfRequest && strstr(text.text(), mistake))
                        return text.text();
            } catch (...) {
            }
        return {};
    }
    /// At first, the code gets no row of its parent, and tells in which format it reads one.
    template <class Ask> static std::string findIn(IOutputMetaData *parent, Ask ask)
    {
        constexpr const byte *none = nullptr;
        const std::string mistake = findIn(none, ask);
        if (!mistake.starts_with(noRow))
            return mistake;
        const char *layout = parent ? rtlLayoutText(parent) : nullptr;
        if (!layout)
            return {};
        if (!mistake.starts_with(noRow + std::string(layout) + '"'))
            return mistake.substr(0, mistake.find(". ")) + ": parentExtract is one of \"" + layout + '"';
        MemoryBuffer bytes;
        RtlBufferRowBuilder row(bytes);
        rtlDefaultRow(row, parent);
        const std::string other = findIn(bytes.toByteArray(), ask);
        return other.starts_with(noRow) ? "" : other;
    }
    static Owned<IHVundArg> start(HelperFactory create, Request &request, const Given &given)
    {
        Owned<IHVundArg> helper(create());
        helper->onCreate(&request, nullptr, nullptr);
        helper->onStart(given.parentRow, nullptr);
        return helper;
    }
    static void askFor(HelperFactory create, const Given &given)
    {
        Request request(given.value);
        const Owned<IHVundArg> helper = start(create, request, given);
        Taker taker;
        if (auto *disk = dynamic_cast<IHVundDiskReadBaseArg *>(helper.get()))
            askFor(*disk, taker);
        else if (auto *index = dynamic_cast<IHVundIndexReadBaseArg *>(helper.get()))
            askFor(*index, taker);
        else if (auto *join = dynamic_cast<IHVundKeyedJoinArg *>(helper.get()))
            askFor(*join, taker);
    }
    static void makeRow(HelperFactory create, IOutputMetaData *input, const ChildFormats &children, const Given &given)
    {
        Request request(given.value);
        const Owned<IHVundArg> helper = start(create, request, given);
        MemoryBuffer read, made;
        RtlBufferRowBuilder row(read), out(made);
        rtlDefaultRow(row, input);
        const RtlFirstRowScope scope(&out, helper->queryOutputMeta());
        if (auto *project = dynamic_cast<IHVundProjectArg *>(helper.get()))
            project->transform(out, read.toByteArray());
        else if (auto *counting = dynamic_cast<IHVundCountProjectArg *>(helper.get()))
            counting->transform(out, read.toByteArray(), 1);
        if (IOutputMetaData *format = helper->queryOutputMeta(); format && made.length())
            checkRowsOfChildren(RtlDynRow(*format->queryTypeInfo(), made.toByteArray()), children);
    }
    static void askFor(IHVundKeyedJoinArg &join, Taker &taker)
    {
        MemoryBuffer bytes;
        RtlBufferRowBuilder row(bytes);
        rtlDefaultRow(row, join.queryIndexReadInputMeta());
        join.createSegmentMonitors(&taker, bytes.toByteArray());
    }
};
