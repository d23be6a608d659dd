/*
 * Resolves a file in the context of the run and sends the asking agent the parts that concern its
 * channel, in a packet whose header is copied from the question. If resolving fails, an abort goes
 * out instead, and the exception goes on to the caller.
 */
#include "kzn/kzncontext/filecallback.h"

#include "kzn/kzn/errors.h"
#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kznfile/createresolvedfile.h"
#include "kzn/kznfile/filequestion.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznqueue/packet.h"
#include "platform/udp/transport.h"

void answerFileCallback(IQuirnAgentContext &ctx, const QuirnPacketHeader &header, const char *lfn, bool isOpt,
                        bool isLocal, bool isPrivilegedUser)
{
    Owned<const IResolvedFile> file;
    try {
        file.take(ctx.resolveLFN(lfn, isOpt, isPrivilegedUser));
        if (!file && !isOpt)
            throwErrorf(errorFile, "File %s does not exist, but an agent needs it", lfn);
    } catch (...) { // the run ends here
        // Without this message, the agent would go on waiting for an answer that never comes.
        QOQ->sendAbortCallback(header, lfn, ctx);
        throw;
    }
    // With an empty file object, the missing file takes the same path as a found one.
    if (!file)
        file.take(createResolvedFile(lfn, nullptr, true)); // without any parts
    QuirnPacketHeader answerHeader(header);
    answerHeader.activityId = QUIRN_FILECALLBACK;
    answerHeader.retries = 0;
    MemoryBuffer answer(sizeof(answerHeader), &answerHeader);
    answer.append(lfn);
    MemoryBuffer information;
    file->serializePartial(information, header.channel, isLocal);
    packFileAnswer(information);
    answer.append(information.length(), information.toByteArray());
    Owned<IQuirnQueryPacket> packet(createQuirnPacket(answer));
    QOQ->sendPacket(packet.get(), ctx);
}
