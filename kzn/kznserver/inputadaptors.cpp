#include "kzn/kznserver/inputadaptors.h"
#include "kzn/kzn/errors.h"
#include "platform/rowmem/row.h"

// ---- Nothing to start --------------------------------------------------------------------------------------------

IStrandJunction *CPseudoQuirnInput::getOutputStreams(IQuirnAgentContext *, unsigned idx,
                                                     UnownedArrayOf<IEngineRowStream> &streams, const StrandOptions *,
                                                     bool, IOrderedCallbackCollection *)
{
    REQUIRE(!idx);
    streams.append(this);
    return nullptr;
}

IQuirnServerActivity *CPseudoQuirnInput::queryActivity() { throwInternalError(); }

IIndexReadActivityInfo *CPseudoQuirnInput::queryIndexReadActivity() { throwInternalError(); }

IOutputMetaData *CPseudoQuirnInput::queryOutputMeta() const { throwInternalError(); }

// ---- Another input in between ------------------------------------------------------------------------------------

IStrandJunction *CIndirectQuirnInput::getOutputStreams(IQuirnAgentContext *ctx, unsigned idx,
                                                       UnownedArrayOf<IEngineRowStream> &streams, const StrandOptions *,
                                                       bool consumerOrdered, IOrderedCallbackCollection *)
{
    REQUIRE(idx == 0);
    stream = connectSingleStream(ctx, input, sourceIdx, junction, consumerOrdered);
    streams.append(this);
    return nullptr;
}

// ---- Rows of an array --------------------------------------------------------------------------------------------

const void *CPointerArrayQuirnInput::nextRow()
{
    if (curRow >= rowcount)
        return nullptr;
    const void *row = rowset[curRow++];
    quirnmem::linkRow(row);
    return row;
}
