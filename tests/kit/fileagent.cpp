/*
 * Makes the factory of one agent activity from a piece of XML, and runs single requests through
 * it. A request is put together as bytes, turned into a packet and given to a new activity, whose
 * reply is then fetched from the request. createFactory() comes first, as serve() needs its
 * result.
 */
#include "tests/kit/fileagent.h"

#include "kzn/kznplan/dispatch.h"
#include "platform/tree/xml.h"

Owned<IAgentActivityFactory> FileAgent::createFactory(VundActivityKind kind, HelperFactory helper,
                                                      const std::string &more, unsigned channel)
{
    // The factory gets the tree and the query by reference, so members keep them. The next call
    // replaces both.
    tree.take(createPTreeFromXMLString(("<node id='7'>" + more + "</node>").c_str()));
    query.take(new DataQuery(*package, channel));
    return Owned<IAgentActivityFactory>(findAgentActivity(kind)({7, 3, kind, *query, helper, *tree}));
}

Owned<IMessageResult> FileAgent::serve(const IAgentActivityFactory &factory, const std::string &continuation,
                                       unsigned channel, const std::function<void(IQuirnAgentActivity &)> &before)
{
    QuirnPacketHeader header({TestAgentQuery::hash, 7}, request.replies->queryRUID(), channel, 0);
    header.continueSequence = !continuation.empty();
    MemoryBuffer message(sizeof(header), &header);
    // The order of the pieces is fixed: header, logging flags with their text, continuation, and
    // the context at the end.
    message.append(byte(LOGGING_FLAGSPRESENT)).append("test");
    message.append(continuation.size(), continuation.data()).append(context.size(), context.data());
    Owned<ISerializedQuirnQueryPacket> sent(createSerializedQuirnPacket(message));
    logctx.set(sent.get());
    Owned<IQuirnQueryPacket> packet(sent->deserialize());
    Owned<IQuirnAgentActivity> activity(factory.createActivity(logctx, packet.get()));
    if (before)
        before(*activity);
    Owned<IMessagePacker> reply(activity->process());
    activity.clear();
    if (reply)
        reply->flush();
    return request.receiveResult(0);
}
