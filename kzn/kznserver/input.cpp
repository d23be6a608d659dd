#include "kzn/kznplan/input.h"
#include "kzn/kzncontext/agentcontext.h"

IEngineRowStream *connectSingleStream(IQuirnAgentContext *ctx, IFinalQuirnInput *input, unsigned idx,
                                      Owned<IStrandJunction> &junction, bool consumerOrdered)
{
    if (!input)
        return nullptr;
    UnownedArrayOf<IEngineRowStream> streams;
    junction.take(input->getOutputStreams(ctx, idx, streams, nullptr, consumerOrdered, nullptr));
    return ensureSingleStream(ctx, streams, junction);
}

IEngineRowStream *connectSingleStream(IQuirnAgentContext *ctx, IFinalQuirnInput *input, unsigned idx,
                                      bool consumerOrdered)
{
    Owned<IStrandJunction> junction;
    IEngineRowStream *stream = connectSingleStream(ctx, input, idx, junction, consumerOrdered);
    REQUIRE_AS(!junction, "!junction");
    return stream;
}

IEngineRowStream *ensureSingleStream(IQuirnAgentContext *ctx, const UnownedArrayOf<IEngineRowStream> &streams,
                                     Owned<IStrandJunction> &junction)
{
    REQUIRE_AS(streams.length() != 0, "instreams.length()");
    if (streams.length() == 1)
        return streams.item(0);

    if (!junction) {
        constexpr unsigned oneOutput = 1;
        constexpr bool isOrdered = false;
        junction.take(createStrandJunction(ctx->queryRowManager(), streams.length(), oneOutput,
                                           ctx->queryOptions().strandBlockSize, isOrdered));
    }
    for (unsigned i = 0; i < streams.length(); ++i)
        junction->setInputStream(i, streams.item(i));
    return junction->queryOutputStream(0);
}
