#include "platform/store/publishingturn.h"
#include "platform/core/clock.h"
#include "platform/store/backend.h"

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <sys/prctl.h>

namespace {

constexpr char place[] = "Publishing"; // in the store. It exists while a process has the turn
constexpr char variableName[] = "QUIRN_PUBLISHES_FOR";

/// Returns an empty text if the session has ended.
std::string describeProcess(SessionId session)
{
    const Owned<IPropertyTree> found(querySessionManager().getSession(session));
    return found ? found->queryText("@client") : "";
}

/// Binds this process to the one that has started it in order to publish. Otherwise it might publish something old
/// after others have had their turn.
void followHolder(SessionId session)
{
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (describeProcess(session).empty())
        throwErrorf(MSGAUD_user, ESRCH, "Nothing was published: the process that began to publish has ended");
}

/// Prints for whom this process waits. Of those that wait behind a process that hangs, one ends after the other.
class Waiting
{
public:
    void look()
    {
        constexpr unsigned longestHours = 6, msPerHour = 3600000;
        const SessionId first = getStoreBackend()->findFirst(place); // it may also hang before it has the turn
        if (first != known) {
            known = first;
            timer = ElapsedTimer();
            process = first == querySessionManager().queryOwnSession() ? "" : describeProcess(first);
            if (!process.empty())
                fprintf(stderr, "Waiting for %s, which is publishing\n", process.c_str());
        }
        if (timer.elapsedMs() > longestHours * msPerHour)
            throwErrorf(MSGAUD_user, ETIMEDOUT,
                        "%s has been publishing for %u hours. If it hangs, end it with \"kill -9\"", process.c_str(),
                        longestHours);
    }

private:
    SessionId known = 0;
    std::string process;
    ElapsedTimer timer;
};

} // namespace

PublishingTurn::PublishingTurn()
{
    constexpr unsigned lookEveryMs = 500;
    if (const char *const given = getenv(variableName)) {
        followHolder(strtoll(given, nullptr, 10));
        variable.append(variableName).append("=").append(given);
        return;
    }
    Waiting waiting;
    lock.take(querySDS().connectPatiently(place, StoreModeWrite | StoreModeCreate | StoreModeEphemeral, lookEveryMs,
                                          [&waiting] { waiting.look(); }));
    variable.append(variableName).append("=").append(std::to_string(querySessionManager().queryOwnSession()));
}
