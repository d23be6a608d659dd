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
#include <unistd.h>

/// Calls ask(say) there, and returns the texts for which it has called say(text), also if the process then fails.
template <class Ask> std::string askApart(Ask ask)
{
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        return {};
    const pid_t process = fork();
    if (process == 0) {
        ask([&](const std::string &text) {
            if (write(ends[1], text.data(), text.size()) < 0)
                _exit(1);
        });
        _exit(0);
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
inline std::atomic<unsigned> *const sharedStep = static_cast<std::atomic<unsigned> *>(
    mmap(nullptr, sizeof(unsigned), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));

/// Returns what is wrong with a library if the process that loaded it has not answered.
inline std::string describeLostProcess(const char *library)
{
    const unsigned step = *sharedStep;
    return std::string(library) + ": " + (step ? "Activity " + std::to_string(step) + ": " : "") +
           "the process that loads it ends or hangs" + (step ? findLineOfStep(library, step) : "");
}

/// Returns why load() fails, or nothing. If it takes longer than that, the process ends.
template <class Load> std::string getFailure(unsigned patienceSeconds, Load load)
{
    std::string failure;
    alarm(patienceSeconds);
    stepBeingLoaded = sharedStep;
    *sharedStep = 0;
    try {
        (void)load();
    } catch (...) {
        failure = messageOf(*Owned<IException>(takeCaught()));
    }
    alarm(0);
    return failure;
}

/// Does the same in another process, because the code of a library may end its process, or never return.
template <class Load> std::string findFailureApart(const char *library, Load load)
{
    constexpr char sound[] = "sound";
    std::string answer;
    // Another thread may have held a lock when the first process began, which then waits for ever.
    for (const unsigned patienceSeconds : {10, 60})
        if (answer.empty())
            answer = askApart([&](const auto &say) {
                const std::string failure = getFailure(patienceSeconds, load);
                say(failure.empty() ? sound : failure);
            });
    return answer == sound ? "" : answer.empty() ? describeLostProcess(library) : answer;
}
