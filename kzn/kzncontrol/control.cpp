#include "kzn/kzncontrol/control.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/signals.h"
#include "kzn/kzncontrol/cascade.h"
#include "kzn/kzncontrol/command.h"
#include "kzn/kznmain/farms.h"
#include "kzn/kznprotocol/protocol.h"
#include "platform/core/atend.h"
#include "platform/core/optionvalue.h"
#include "platform/observe/contextlogger.h"
#include "platform/threads/semaphore.h"
#include "platform/tree/tree.h"

#include <string>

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

/// Returns what the reference says of the arguments, with their names in backquotes.
static std::string describeArguments(const ControlCommand &command)
{
    std::string text = command.arguments;
    for (const char *name : {command.change.argument, command.change.otherName})
        if (name)
            text.append(text.empty() ? "`" : ", `").append(name).append("`");
    return text.append(text.empty() ? "`@lock`" : ", `@lock`");
}

/// Returns what the value of an argument should be, or an empty text if it is right. `type` begins with the type that
/// the reference gives, as in " bool (true)".
static std::string refuseValue(const char *type, const char *value)
{
    const bool isBool = beginsWithNoCase(type, " bool");
    int64_t number = 0;
    double real = 0;
    if (!*value || !(isBool || beginsWithNoCase(type, " number")))
        return {};
    const char *wanted = parseOption(isBool ? OptionType::Bool : OptionType::Real, value, number, real);
    return wanted ? wanted : real < 0 ? "0 or more" : "";
}

/// Refuses what the command would ignore: it may be a limit, or the query that is meant. `place` is empty for the
/// request itself, and such as "Query/" for an element in it.
static void refuseUnknownArguments(const ControlCommand &command, const IPropertyTree &element,
                                   const std::string &place = "")
{
    std::string known = describeArguments(command);
    const auto require = [&](const std::string &name, char end, const char *value) {
        const std::string written = "`" + name + end;
        if (const size_t at = known.find(written); at != known.npos) {
            if (const std::string wanted = refuseValue(known.c_str() + at + written.size(), value); !wanted.empty())
                throwErrorf(MSGAUD_user, errorArgumentMissing, "%s of control:%s should be %s, not '%.100s'",
                            name.c_str(), command.name, wanted.c_str(), value);
            return;
        }
        if (known.find("`" + name + "`") != known.npos)
            throwErrorf(MSGAUD_user, errorArgumentMissing,
                        "A URL cannot carry %s: send control:%s as XML, with %.*s as an element in it", name.c_str(),
                        command.name, int(name.find('/')), name.c_str());
        std::erase(known, '`');
        throwErrorf(MSGAUD_user, errorArgumentMissing, "control:%s does not take %.100s. It takes %s", command.name,
                    name.c_str(), known.c_str());
    };
    Owned<IPTreeAttributeIterator> attribute(element.getAttributes());
    for (bool more = attribute->first(); more; more = attribute->next()) {
        const char *name = attribute->queryName();
        const bool isNamespace = strchr(name, ':') || !strcmp(name, "@xmlns");
        if (!isNamespace && strcmp(name, "@lockAll") != 0)
            require(place + name, '`', attribute->queryValue());
    }
    if (command.takesElements())
        return;
    for (const IPropertyTree &child : eachMatch(element, "*")) {
        const std::string name = place + child.queryName();
        require(name, '/', "");
        refuseUnknownArguments(command, child, name + "/");
    }
}

/// Some commands only change something if they have a certain argument.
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
    const AtEnd leave([] { controlSem.signal(); });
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
    const ControlCommand *command = findCommand(commandOf(request.queryName()));
    return !command || changesSomething(*command, request);
}

/// Visits the listeners whose rules are shown or changed at the listener `asked`. The operators' listener also manages
/// the rules of the clients' listeners.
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
    const IPropertyTree *rules = request.queryChildNamed("ACL");
    if (!rules && request.queryChild("*"))
        throwError(MSGAUD_user, errorArgumentMissing, "control:aclupdate takes its Access elements in an ACL element");
    if (rules)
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
    const AtEnd letGo([&cascade] { cascade.letGo(); });
    if (const ControlCommand *known = findCommand(command))
        refuseUnknownArguments(*known, request);
    bool wantsLock = request.readBool("@lock") || request.readBool("@lockAll");
    if (wantsLock && !cascade.isEntered() && !cascade.doLockGlobal(reply))
        return; // the command had to run on all servers or on none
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
