#pragma once

// Data programs can make data from each other's files. A program runs if its own data is out of date, after the
// programs whose files it reads. Only one runs at a time, because each may use all the memory that is there for data.
// The new files enter the catalogue together, so that readers never find an index next to a newer file from which it
// was not made.

#include "launcher/dataprogram.h"
#include "platform/core/error.h"

#include <algorithm>
#include <deque>
#include <set>
#include <string>
#include <vector>

class NewData
{
public:
    /// If a program fails, the error is added to `mistakes`, and the others continue.
    NewData(const std::vector<std::string> &libraries, std::vector<std::string> &mistakes) : mistakes(mistakes)
    {
        for (const std::string &library : libraries)
            load(library);
        for (Step &step : steps)
            for (Step &other : steps)
                if (&step != &other) {
                    if (step.program.readsFrom(other.program))
                        step.sources.insert(&other);
                    if (step.program.mayReferTo(other.program)) {
                        step.together.insert(&other);
                        other.together.insert(&step);
                    }
                }
        refuseCommonFiles();
    }

    /// Calls run(program) for each program. It returns the reason if the program has failed.
    template <class Run> void make(Run run)
    {
        do
            while (Step *next = findNext())
                next->state = make(*next, run) ? State::Done : State::Failed;
        while (refuseCircle());
    }
    void publish()
    {
        holdBack();
        std::vector<std::string> names;
        DataProgram::Names kept;
        for (const Step &step : steps) {
            const DataProgram::Names &written = step.program.queryWritten();
            if (step.isHeldBack)
                kept.insert(written.begin(), written.end());
            else
                names.insert(names.end(), written.begin(), written.end());
        }
        publishNewFiles(names);
        std::vector<std::string> others = listNewFiles(); // files of programs that no longer exist
        std::erase_if(others, [&](const std::string &name) { return kept.count(name); });
        removeNewFiles(others);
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
        explicit Step(const std::string &library) : program(library) {}

        DataProgram program;
        State state = State::Waiting;
        std::set<Step *> sources;        // the programs whose files it reads
        std::set<const Step *> together; // programs whose data refers to rows of this one by their position, or the
                                         // other way round
        bool isHeldBack = false;         // its data from an earlier run is kept
    };

    void load(const std::string &library)
    {
        try {
            steps.emplace_back(library);
        } catch (IException *e) {
            Owned<IException> failure(e);
            StringBuffer reason;
            mistakes.push_back(library + ": " + e->errorMessage(reason).text());
        }
    }
    void fail(Step &step, const std::string &reason)
    {
        step.state = State::Failed;
        mistakes.push_back(step.program.getName() + ": " + reason);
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
    template <class Run> bool make(Step &step, Run run)
    {
        for (const Step *source : step.sources)
            if (source->state == State::Failed)
                if (const std::string missing = step.program.findMissingSource(source->program); !missing.empty()) {
                    fail(step, "needs " + missing + ", which " + source->program.getName() + " has not written");
                    return false;
                }
        if (step.program.isDone())
            return true;
        const std::string reason = run(step.program);
        if (reason.empty())
            step.program.noteDone();
        else
            fail(step, reason);
        return reason.empty();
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
        mistakes.push_back(names + ": none of these programs can run first, because each reads a file of another one");
        return true;
    }

    /// If a program has failed, its data from an earlier run is kept, and so is the data to which that refers.
    void holdBack()
    {
        for (Step &step : steps)
            if (step.state == State::Failed && step.program.hasWrittenAny())
                holdBack(step);
    }
    void holdBack(Step &step)
    {
        step.isHeldBack = true;
        for (Step &other : steps)
            if (!other.isHeldBack && step.together.count(&other)) {
                if (other.state == State::Done && other.program.hasNewFiles())
                    mistakes.push_back(other.program.getName() +
                                       ": its new data is not published yet. It has to match the data of " +
                                       step.program.getName() + ", which is still old");
                holdBack(other);
            }
    }

    std::deque<Step> steps;
    std::vector<std::string> &mistakes;
};
