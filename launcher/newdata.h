#pragma once

// Data programs can make data from each other's files. A program runs if its own data is out of date, after the
// programs whose files it reads. Only one runs at a time, because each may use all the memory that is there for data.
//
// Rows of different files refer to each other, so all data in use has to be of the same moment. The sources are opened
// together, and all programs read them as they were then. The new files enter the catalogue together. If a program
// fails, its data stays as it was, and so does all data that has to match it: data that was made from the same new
// sources, and data that a query reads together with it.

#include "launcher/dataprogram.h"
#include "launcher/unreadfiles.h"
#include "platform/core/clock.h"
#include "platform/core/error.h"
#include "platform/io/heldfiles.h"

#include <algorithm>
#include <cstdio>
#include <deque>
#include <map>
#include <set>
#include <string>
#include <unistd.h>
#include <vector>

class NewData
{
public:
    using Names = DataProgram::Names;

    /// If a program fails, the error is added to `mistakes`, and the others continue. A program whose present version
    /// could not be built has failed, too: new input often comes with a new version. `areAll` means that there are no
    /// other programs.
    NewData(const std::vector<std::string> &libraries, const std::vector<std::string> &queries, bool areAll,
            const StringArray &unbuilt, std::vector<std::string> &mistakes)
        : queries(queries), areAll(areAll), unbuilt(unbuilt), mistakes(mistakes)
    {
        for (const std::string &library : libraries)
            load(library);
        if (!unloadable.empty())
            addUnloadable();
    }

    /// Calls run(program, label, sources, asked) for each program. The program has to give the label to its new files
    /// as their note. `asked` gets the names of the sources that it has opened. Returns the reason if the program has
    /// failed.
    template <class Run> void make(Run run)
    {
        constexpr int most = 4;
        for (int tries = 1; !tryToMake(run, tries == most); ++tries) {
        }
    }
    void publish()
    {
        holdBack();
        mistakes.insert(mistakes.end(), reasons.begin(), reasons.end());
        Names ready, kept;
        for (const Step &step : steps) {
            const Names &written = step.program.queryWritten();
            (step.isHeldBack ? kept : ready).insert(written.begin(), written.end());
        }
        publishNewFiles({ready.begin(), ready.end()});
        // What is left of the programs here has been replaced, and nobody will go on with files of killed programs.
        std::vector<std::string> useless = listNewFiles();
        std::erase_if(useless, [&](const std::string &name) {
            return kept.count(name) || !(areAll || ready.count(name) || DataProgram::isUnfinished(name));
        });
        removeNewFiles(useless);
    }
    /// After `publish`: returns the queries whose data was written by an earlier version of its program. New versions
    /// of these queries may expect something else in the same fields.
    std::string listWaiting() const
    {
        std::string names;
        for (const auto &[query, writers] : readTogether)
            if (std::any_of(writers.begin(), writers.end(), [this](const Step *step) {
                    return step->isHeldBack && (unbuilt.contains(step->program.getName().c_str()) ||
                                                step->newNames.count(step->program.queryLibrary()));
                }))
                names += query + ",";
        return names;
    }

    /// Returns nothing if some programs are unknown, because they could not be built or loaded.
    ProgramFiles listFiles() const
    {
        ProgramFiles files;
        if (!unloadable.empty() || unbuilt.length())
            return files;
        for (const std::string &file : DataProgram::listMadeFiles())
            files.writers[file];
        for (const Step &step : steps) {
            files.read[step.program.getName()] = step.program.queryRead();
            for (auto &[file, writer] : files.writers)
                if (step.program.hasWritten(file))
                    writer = step.program.getName();
        }
        return files;
    }

private:
    enum class State
    {
        Waiting,
        Done,
        Failed
    };
    struct Step
    {
        explicit Step(DataProgram program) : program(std::move(program)) {}

        DataProgram program;
        State state = State::Waiting;
        std::set<Step *> sources; // the programs whose files it reads
        Names newNames;           // what its data in use does not have yet
        bool isHeldBack = false;  // its data from an earlier run is kept
    };

    void load(const std::string &library)
    {
        try {
            steps.emplace_back(DataProgram(library));
        } catch (IException *e) {
            Owned<IException> failure(e);
            mistakes.push_back(library + ": " + messageOf(*e));
            unloadable.push_back(library);
        }
    }
    void fail(Step &step, const std::string &reason)
    {
        step.state = State::Failed;
        reasons.push_back(step.program.getName() + ": " + reason +
                          (step.program.hasWrittenAny() ? ". Its old data stays in use" : ""));
    }

    // ---- The order

    void findOrder()
    {
        reasons.clear();
        for (Step &step : steps) {
            step.state = step.program.isLoaded() ? State::Waiting : State::Failed;
            step.sources.clear();
            const Names read = DataProgram::getMembers(step.program.queryRead());
            for (Step &other : steps)
                if (&step != &other && other.program.writesAny(read))
                    step.sources.insert(&other);
        }
        refuseCommonFiles();
        for (Step &step : steps)
            if (unbuilt.contains(step.program.getName().c_str()))
                fail(step, "its present version could not be built, as shown above");
    }
    void refuseCommonFiles()
    {
        for (size_t i = 0; i < steps.size(); ++i)
            for (size_t k = 0; k < i; ++k)
                if (const std::string *name = steps[i].program.findWrittenByBoth(steps[k].program))
                    for (const auto &[one, other] : {std::pair(i, k), std::pair(k, i)})
                        fail(steps[one], steps[other].program.getName() + " writes " + *name +
                                             ", too. Give the file another name in one of them");
    }
    /// Returns null if all remaining programs wait for each other.
    Step *findNext()
    {
        for (Step &step : steps)
            if (step.state == State::Waiting &&
                std::none_of(step.sources.begin(), step.sources.end(),
                             [](const Step *source) { return source->state == State::Waiting; }))
                return &step;
        return nullptr;
    }
    /// Reports programs that wait for each other in a circle. Returns false if no program is left.
    bool refuseCircle()
    {
        const auto isWaiting = [](const Step *step) { return step->state == State::Waiting; };
        std::vector<Step *> circle;
        for (Step &step : steps)
            if (circle.empty() && isWaiting(&step))
                circle.push_back(&step);
        if (circle.empty())
            return false;
        for (;;) { // follows the programs that wait for each other until one comes up again
            const std::set<Step *> &sources = circle.back()->sources;
            Step *next = *std::find_if(sources.begin(), sources.end(), isWaiting);
            const auto seen = std::find(circle.begin(), circle.end(), next);
            if (seen != circle.end()) {
                circle.erase(circle.begin(), seen);
                break;
            }
            circle.push_back(next);
        }
        std::string names;
        for (Step *step : circle) {
            step->state = State::Failed;
            names += (names.empty() ? "" : ", ") + step->program.getName();
        }
        reasons.push_back(names + ": none of these programs can run first, because each reads a file of another one");
        return true;
    }

    // ---- The runs

    /// Returns false if a program has asked for a file that may be newer than the other sources. The sources have to be
    /// opened again, together with this one. Programs whose sources are still the same will not run again.
    template <class Run> bool tryToMake(Run run, bool isLast)
    {
        findOrder();
        openSources();
        do
            while (Step *next = findNext()) {
                next->state = make(*next, run) ? State::Done : State::Failed;
                if (sources.areOutdated() && !isLast)
                    return false;
            }
        while (refuseCircle());
        return true;
    }
    /// Waits for files that are being written or replaced, but not for long: others may be written all the time.
    void openSources()
    {
        constexpr unsigned pauseMs = 20, silentMs = 1000, patienceMs = 15000;
        Names names;
        for (const Step &step : steps)
            names.insert(step.program.queryRead().begin(), step.program.queryRead().end());
        const ElapsedTimer timer;
        bool isTold = false;
        for (;; sleepMs(pauseMs)) {
            const std::string changing = sources.open(names);
            if (changing.empty() || timer.elapsedMs() > patienceMs)
                return;
            if (timer.elapsedMs() > silentMs && !std::exchange(isTold, true))
                fprintf(stderr, "Waiting for %s, which another program is changing\n", changing.c_str());
        }
    }
    template <class Run> bool make(Step &step, Run run)
    {
        DataProgram &program = step.program;
        for (const Step *source : step.sources)
            if (source->state == State::Failed)
                if (const std::string missing = program.findMissingSource(source->program); !missing.empty()) {
                    fail(step, "needs " + missing + ", which " + source->program.getName() + " has not written");
                    return false;
                }
        program.removeStale(sources);
        if (program.isDone())
            return true;
        for (const Step *source : step.sources)
            if (source->state == State::Failed &&
                (program.hasNewCode(sources) || !source->program.findNew(sources).empty())) {
                fail(step, "reads files of " + source->program.getName() + ", which are still old");
                return false;
            }
        // Other programs, and earlier calls with the same process id, may have left new files when they were killed.
        const std::string label = DataProgram::unfinished + program.getName() + " for process " +
                                  std::to_string(getpid()) + " at " + std::to_string(getTimeStampNowValue());
        Names asked;
        std::string reason = run(program, label, sources, asked);
        if (reason.empty())
            reason = findReplaced(program);
        program.noteRead(asked);
        if (const std::string name = program.findOverwritten(sources); !name.empty()) // this can cause any other reason
            reason = name + " was written while it was read. Write a new file, and give it this name with \"mv\"";
        if (reason.empty())
            program.noteDone(sources, label, asked);
        else
            fail(step, reason);
        if (reason.empty() && program.queryWritten().empty())
            fprintf(
                stderr,
                "Note: %s has written no file. It is a data program, which clients cannot call, because its name ends "
                "in _data\n",
                program.getName().c_str());
        return reason.empty();
    }

    /// Programs that are started by hand, or at another node, can publish files in the meantime.
    std::string findReplaced(const DataProgram &program)
    {
        const std::string name = program.findReplaced(sources);
        return name.empty() ? "" : name + " was replaced while it was read. Start ./run again";
    }

    // ---- What stays old

    void holdBack()
    {
        for (Step &step : steps)
            if (step.state == State::Done && step.program.hasNewFiles())
                if (const std::string reason = findReplaced(step.program); !reason.empty())
                    fail(step, reason);
        if (reasons.empty() && unloadable.empty())
            return;
        for (Step &step : steps)
            step.newNames = step.program.findNew(sources);
        findReadTogether();
        std::deque<Step *> old; // each holds back others
        for (Step &step : steps)
            if (step.state == State::Failed && step.program.hasWrittenAny()) {
                step.isHeldBack = true;
                old.push_back(&step);
            }
        for (; !old.empty(); old.pop_front())
            for (Step &other : steps)
                if (const std::string reason = findTie(*old.front(), other); !other.isHeldBack && !reason.empty()) {
                    other.isHeldBack = true;
                    old.push_back(&other);
                    if (other.program.hasNewFiles())
                        reasons.push_back(other.program.getName() +
                                          ": its new data is not published yet. It has to match the data of " +
                                          old.front()->program.getName() + ", which is still old: " + reason);
                }
    }
    /// Published files that no other program has written may belong to the programs that cannot be loaded.
    void addUnloadable()
    {
        Names written = DataProgram::listMadeFiles();
        std::erase_if(written, [this](const std::string &name) {
            return std::any_of(steps.begin(), steps.end(),
                               [&](const Step &step) { return step.program.hasWritten(name); });
        });
        steps.emplace_back(DataProgram(unloadable.front(), written));
    }
    /// Finds out what each query reads, in its new and in its published version: either may be served next. This is
    /// only necessary if a program has failed.
    void findReadTogether()
    {
        for (const std::string &library : queries)
            try {
                noteReadTogether(getQueryName(library), openQueryLibrary(library)->queryWorkUnit());
            } catch (IException *e) { // quirnpublish will report this
                e->Release();
            }
        forEachPublishedQuery([this](const char *, const char *query, const IConstWorkUnit &workunit) {
            noteReadTogether(query, &workunit);
        });
        for (bool isMore = true; std::exchange(isMore, false);)
            for (const auto &[query, library] : calls)
                for (const Step *writer : std::set(readTogether[library]))
                    isMore |= readTogether[query].insert(writer).second;
    }
    void noteReadTogether(const std::string &query, const IConstWorkUnit *workunit)
    {
        const Names read = DataProgram::getMembers(getFilesRead(workunit));
        for (const Step &step : steps)
            if (step.program.writesAny(read))
                readTogether[query].insert(&step);
        forEachActivity(workunit, [&](const IPropertyTree &node) {
            if (const char *library = node.queryText("att[@name='libname']/@value"))
                calls.emplace(query, library);
        });
    }
    /// Returns why the new data of one program does not match the old data of the other. Empty: it does.
    std::string findTie(const Step &one, const Step &other) const
    {
        std::string shared;
        for (const std::string &name : one.newNames) // a source is a better reason than a file that was made from it
            if (other.newNames.count(name) && (shared.empty() || isInCatalogue(shared)))
                shared = name;
        if (!shared.empty())
            return "both depend on the new " + shared;
        if (!one.newNames.empty() && !other.newNames.empty())
            for (const auto &[query, writers] : readTogether)
                if (writers.count(&one) && writers.count(&other))
                    return "the query " + query + " reads both";
        return {};
    }

    const std::vector<std::string> queries; // libraries
    const bool areAll;
    const StringArray &unbuilt; // names of programs and queries
    std::deque<Step> steps;
    std::vector<std::string> unloadable; // libraries
    HeldFiles sources;
    std::map<std::string, std::set<const Step *>> readTogether; // by a query: the programs that write its files
    std::set<std::pair<std::string, std::string>> calls;        // a query, and a library that it calls
    std::vector<std::string> reasons;                           // of the last try
    std::vector<std::string> &mistakes;
};
