#include "platform/store/publishingturn.h"
#include "platform/core/clock.h"
#include "platform/store/backend.h"

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <sys/prctl.h>
#include <unistd.h>

namespace {

constexpr char place[] = "Publishing"; // in the store. It exists while a process has the turn
constexpr char variableName[] = "QUIRN_PUBLISHES_FOR";

/// The process that has the turn.
struct Holder
{
    SessionId session = 0; // 0: nobody
    std::string process, machine, program;

    std::string describe() const
    {
        return program + " (process " + process + (machine == getMachine() ? "" : " on " + machine) + ")";
    }
    static std::string getMachine()
    {
        char name[256] = "";
        gethostname(name, sizeof(name) - 1);
        return name;
    }
    static Holder read()
    {
        const Owned<IRemoteConnection> found(querySDS().connect(place, 0, StoreModeNone, 0));
        const IPropertyTree *const tree = found ? found->queryTree() : nullptr;
        const SessionId session = tree ? tree->readInt64("@session") : 0;
        if (!session) // it has only just got the turn
            return {};
        return {session, tree->queryText("@process"), tree->queryText("@machine"), tree->queryText("@program")};
    }
    void write(IRemoteConnection &lock) const
    {
        IPropertyTree &tree = *lock.queryTree();
        tree.writeInt64("@session", session);
        tree.setAttribute("@process", process.c_str());
        tree.setAttribute("@machine", machine.c_str());
        tree.setAttribute("@program", program.c_str());
        lock.commit();
    }
};

/// Binds this process to the one that has started it in order to publish. Otherwise it might publish something old
/// after others have had their turn.
void followHolder(SessionId session)
{
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (Holder::read().session != session || !Owned<IPropertyTree>(querySessionManager().getSession(session)))
        throwErrorf(MSGAUD_user, ESRCH, "Nothing was published: the process that began to publish has ended");
}

/// Prints for whom this process waits. Of those that wait behind a process that hangs, one ends after the other.
class Waiting
{
public:
    void look()
    {
        constexpr unsigned longestHours = 6, msPerHour = 3600000;
        const Holder present = Holder::read();
        if (!present.session)
            return;
        if (present.session != known.session) {
            known = present;
            timer = ElapsedTimer();
            fprintf(stderr, "Waiting for %s, which is publishing\n", known.describe().c_str());
        }
        if (timer.elapsedMs() > longestHours * msPerHour)
            throwErrorf(MSGAUD_user, ETIMEDOUT,
                        "%s has been publishing for %u hours. If it hangs, end it with \"kill %s\"",
                        known.describe().c_str(), longestHours, known.process.c_str());
    }

private:
    Holder known;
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
    const SessionId own = querySessionManager().queryOwnSession();
    Holder{own, std::to_string(getpid()), Holder::getMachine(), program_invocation_short_name}.write(*lock);
    variable.append(variableName).append("=").append(std::to_string(own));
}
