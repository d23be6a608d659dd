#pragma once

// Checks whether the conditions of reads and keyed joins name fields that exist. Only the query's own code knows the
// names, so it is called as for a request without parameters and a row without values. This happens in a separate
// process, because the code may need things that only exist in a real run. If it fails in another way, or needs much
// time or memory, the result is unknown.

#include "launcher/askapart.h"
#include "platform/core/error.h"
#include "platform/runtime/activities.h"
#include "platform/runtime/contextbases.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/runtime/rowwriter.h"

#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <string>
#include <sys/resource.h>
#include <sys/time.h>
#include <unistd.h>

class ConditionCheck
{
public:
    /// Returns what is wrong. Empty: no mistake was found.
    static std::string findMistake(HelperFactory create)
    {
        return askApart([create] {
            becomeHarmless();
            return askFor(create);
        });
    }

private:
    struct EmptyRequest : CRefusingCodeContext
    {
        void getResultString(unsigned &length, char *&text, const char *, unsigned) override
        {
            length = 0;
            text = rtlCopyText("");
        }
        bool getResultBool(const char *, unsigned) override { return false; }
    };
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
    static std::string askFor(HelperFactory create)
    {
        try {
            Owned<IHVundArg> helper(create());
            EmptyRequest request;
            Taker taker;
            helper->onCreate(&request, nullptr, nullptr);
            helper->onStart(nullptr, nullptr);
            if (auto *disk = dynamic_cast<IHVundDiskReadBaseArg *>(helper.get()))
                askFor(*disk, taker);
            else if (auto *index = dynamic_cast<IHVundIndexReadBaseArg *>(helper.get()))
                askFor(*index, taker);
            else if (auto *join = dynamic_cast<IHVundKeyedJoinArg *>(helper.get()))
                askFor(*join, taker);
        } catch (IException *e) {
            StringBuffer text;
            e->errorMessage(text);
            return strstr(text.text(), "there is no field") ? text.text() : "";
        } catch (...) {
        }
        return {};
    }
    static void askFor(IHVundKeyedJoinArg &join, Taker &taker)
    {
        MemoryBuffer bytes;
        RtlBufferRowBuilder row(bytes);
        rtlDefaultRow(row, join.queryIndexReadInputMeta());
        join.createSegmentMonitors(&taker, bytes.toByteArray());
    }
};
