#pragma once

// Calls code of queries in a process of its own, because it may crash, or never return.

#include "platform/core/caught.h"
#include "platform/core/error.h"
#include "platform/loader/steplines.h"
#include "platform/runtime/steperror.h"

#include <fcntl.h>
#include <string>
#include <sys/mman.h>
#include <sys/wait.h>
#include <type_traits>
#include <unistd.h>

/// Returns the text that ask(say) returns there, after the texts for which it has called say(text). If the process
/// fails, returns what it has said until then.
template <class Ask> std::string askApart(Ask ask)
{
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        return {};
    const pid_t process = fork();
    if (process == 0) {
        const auto say = [&](const std::string &text) { return write(ends[1], text.data(), text.size()) >= 0; };
        if constexpr (std::is_invocable_v<Ask, decltype(say)>)
            _exit(!say(ask(say)));
        else
            _exit(!say(ask()));
    }
    close(ends[1]);
    std::string answer;
    char bytes[4096];
    for (ssize_t length; process > 0 && (length = read(ends[0], bytes, sizeof(bytes))) > 0;)
        answer.append(bytes, size_t(length));
    close(ends[0]);
    if (process > 0)
        waitpid(process, nullptr, 0);
    return answer;
}

/// The step that is being made by the process that loads a library. Other processes see it when that one has ended.
inline std::atomic<unsigned> &getSharedStep()
{
    static auto &step = *static_cast<std::atomic<unsigned> *>(
        mmap(nullptr, sizeof(unsigned), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    return step;
}

/// Returns what is wrong with a library if the process that loaded it has not answered.
inline std::string describeLostProcess(const char *library)
{
    const unsigned step = getSharedStep();
    return std::string(library) + ": " + (step ? "Activity " + std::to_string(step) + ": " : "") +
           "the process that loads it ends or hangs" + (step ? findLineOfStep(library, step) : "");
}

/// Returns why load() fails, or nothing. The code of a library may also end the process that loads it, or never return.
template <class Load> std::string findFailureApart(const char *library, Load load)
{
    constexpr char sound[] = "sound";
    getSharedStep() = 0;
    std::string answer;
    // Another thread may have held a lock when the first process began, which then waits for ever.
    for (const unsigned patienceSeconds : {10, 60})
        if (answer.empty())
            answer = askApart([&]() -> std::string {
                alarm(patienceSeconds);
                stepBeingLoaded = &getSharedStep();
                try {
                    (void)load();
                    return sound;
                } catch (...) {
                    const Owned<IException> failure(takeCaught());
                    return messageOf(*failure);
                }
            });
    return answer == sound ? "" : answer.empty() ? describeLostProcess(library) : answer;
}
