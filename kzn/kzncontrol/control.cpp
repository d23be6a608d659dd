#include "kzn/kzncontrol/control.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/signals.h"
#include "kzn/kzncontrol/cascade.h"
#include "kzn/kzncontrol/command.h"
#include "kzn/kznmain/farms.h"
#include "kzn/kznprotocol/protocol.h"
#include "platform/observe/contextlogger.h"
#include "platform/threads/semaphore.h"
#include "platform/tree/tree.h"

static constexpr char commandPrefix[] = "control:";

static const char *commandOf(const char *name)
{
    REQUIRE(beginsWithNoCase(name, commandPrefix));
    return name + strlen(commandPrefix);
}

// ---- One command on this node ----------------------------------------------------------------------------------

static const ControlCommand *findCommand(const char *name)
{
    for (const ControlGroup &group : controlTable)
        for (const ControlCommand &command : group.commands)
            if (equalNoCase(command.name, name))
                return &command;
    return nullptr;
}

/// Some commands do so only with a certain argument.
static bool changesSomething(const ControlCommand &command, const IPropertyTree &request)
{
    return !command.changesWith || (*command.changesWith && request.queryAttribute(command.changesWith));
}

static void changeNode(const ControlCommand &command, const ControlCall &call)
{
    static Semaphore controlSem(1);
    constexpr unsigned longestWait = 20000;
    if (!controlSem.wait(longestWait))
        throwError(errorTimeLimit, "Timed out waiting for current control query to complete");
    struct Leaver
    {
        ~Leaver() { controlSem.signal(); }
    } leaver;
    if (command.handler)
        command.handler(call);
    else
        changeSetting(command.change, call.request);
}

static void runCommand(const ControlCall &call)
{
    const char *name = call.request.queryName();
    call.logctx.CTXLOG("doControlMessage - %s", name);
    const ControlCommand *command = findCommand(commandOf(name));
    if (command && changesSomething(*command, call.request))
        changeNode(*command, call);
    else if (command)
        command->handler(call);
    currentTopologyHash = getTopologyHash();
    if (!command)
        throwErrorf(errorUnknownQuery, "Unknown query %s", name);
}

/// Listeners start after the first configuration has been loaded, so a command always finds one.
void doControlMessage(const IPropertyTree &control, StringBuffer &reply, const IQuirnContextLogger &logctx)
{
    try {
        runCommand({control, reply, logctx});
    } catch (IException *e) {
        logException(e);
        throw;
    }
    reply.append(" <Status>ok</Status>\n");
}

// ---- Requests of listeners -------------------------------------------------------------------------------------

bool isLockCommand(const char *name)
{
    const char *command = commandOf(name);
    return equalNoCase(command, "lock") || equalNoCase(command, "childlock");
}

bool isChangingCommand(const IPropertyTree &request)
{
    if (request.readBool("@lock") || request.readBool("@lockAll"))
        return true;
    const char *name = commandOf(request.queryName());
    const ControlCommand *command = findCommand(name);
    return command ? changesSomething(*command, request) : !equalNoCase(name, "queryaclinfo");
}

/// Those whose rules are asked for, or changed, at one listener: the operators' has the rules of the clients' in hand.
template <class F> static void forEachRuled(IZorvProtocolMsgSink &asked, const SocketEndpoint &ep, F visit)
{
    if (asked.getRole() != ListenerRole::operators)
        return visit(asked, ep);
    for (IZorvProtocolListener *listener : socketListeners)
        if (IZorvProtocolMsgSink &sink = *listener->queryMsgSink(); sink.getRole() == ListenerRole::clients)
            visit(sink, listener->queryEndpoint());
}

static void updateAccess(const IPropertyTree &request, IZorvProtocolMsgSink &sink)
{
    if (const IPropertyTree *rules = request.queryChildNamed("ACL"))
        for (const IPropertyTree &rule : eachMatch(rules, "Access"))
            addAccessRule(rule, sink);
}

void answerControlRequest(CascadeManager &cascade, IZorvProtocolMsgSink &sink, const SocketEndpoint &ep,
                          const IPropertyTree &request, StringBuffer &reply)
{
    const char *command = commandOf(request.queryName());
    if (equalNoCase(command, "lock")) {
        cascade.doLockGlobal(reply);
        return;
    }
    if (equalNoCase(command, "childlock"))
        return cascade.doLockChild(request, reply);
    struct LetGo // whatever becomes of the command
    {
        ~LetGo() { cascade.letGo(); }
        CascadeManager &cascade;
    } end{cascade};
    bool wantsLock = request.readBool("@lock") || request.readBool("@lockAll");
    if (wantsLock && !cascade.isEntered() && !cascade.doLockGlobal(reply))
        return; // it was to run everywhere or nowhere
    if (equalNoCase(command, "queryaclinfo")) {
        forEachRuled(sink, ep, [&](IZorvProtocolMsgSink &ruled, const SocketEndpoint &place) {
            place.getEndpointText(reply.append("<Endpoint ep='")).append("'>\n");
            ruled.queryAccessInfo(reply);
            reply.append("</Endpoint>\n");
        });
        return;
    }
    if (equalNoCase(command, "aclupdate") && cascade.runsHere())
        forEachRuled(sink, ep, [&](IZorvProtocolMsgSink &ruled, const auto &) { updateAccess(request, ruled); });
    cascade.doControlQuery(request, reply);
}

// ---- The reference ---------------------------------------------------------------------------------------------

StringBuffer &describeControlCommands(StringBuffer &out)
{
    out.append(
        "# Control commands\n\n"
        "Made from the table in `kzn/kzncontrol/commandtable.cpp`; a test tells when it is out of date.\n\n"
        "Send commands to the operators' port: `curl 'http://localhost:9886/control/trace?@level=2'`. The port of "
        "the clients accepts none ([docs/security.md](security.md)). A command is a request whose element is "
        "`control:` and the name, such as `<control:trace level='2'/>`, or the address `/control/trace?@level=2`. "
        "Letter case does not matter. "
        "An argument such as `Query/@id` stands in an element of its own, which a URL cannot say: "
        "`<control:queryStats><Query id='hello'/></control:queryStats>`. "
        "With `@lock` true it runs on all servers of the cluster, at most one such command at a time, and "
        "answers with an element for each. When not all could be locked for it, the answer says how many were. "
        "When none could, the command has not run.\n\n"
        "Commands that fail have the HTTP status 200, too: scripts look for `Exception` and `Failed` in the "
        "answer. Times in statistics are in nanoseconds.\n\n"
        "In brackets: what an argument is worth when it is left out.\n");
    for (const ControlGroup &group : controlTable) {
        out.append("\n## ").append(group.title).append("\n\n| Command | Arguments | Effect |\n|---|---|---|\n");
        for (const ControlCommand &command : group.commands) {
            out.append("| `").append(command.name).append("` | ");
            if (command.handler)
                out.append(command.arguments).append(" | ").append(command.help);
            else
                describeSetting(command.change, out);
            out.append(" |\n");
        }
    }
    return out.append(
        "\n## Commands of the listener\n\n| Command | Arguments | Effect |\n|---|---|---|\n"
        "| `lock` |  | Locks all servers for the next command on this connection, which has 30 seconds to come |\n"
        "| `queryaclinfo` |  | The access rules of the clients' port, or of the only port that there is |\n");
}
