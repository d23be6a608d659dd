#include "kzn/kznprotocol/requestarray.h"
#include "kzn/kzn/settings.h"
#include "platform/core/caught.h"
#include "platform/observe/contextlogger.h"
#include "platform/web/safesocket.h"

void CHttpRequestAsyncFor::Do(unsigned index)
{
    const MemberTurns::Run turn(queryTurns(), index);
    if (socketCheckInterval && request.client->isAbandoned()) { // nobody will read the other answers
        failed = true;
        return;
    }
    QueryRunFigures ofMember;
    try {
        run(index, ofMember);
    } catch (...) {
        onException(takeCaught(), index);
    }
    LockScope block(figuresLock);
    figures += ofMember;
}

void CHttpRequestAsyncFor::run(unsigned index, QueryRunFigures &ofMember)
{
    IPropertyTree *member = requestArray.item(index);
    StringBuffer statsWuid; // the reply has it already
    Owned<IZorvProtocolResponse> response(createProtocolResponse(member->queryName(), request.client,
                                                                 request.httpHelper, request.logctx, request.flags,
                                                                 request.xmlReadFlags, queryTurns()));
    request.sink.onQueryMsg(&request.msgctx, member, response.get(), request.flags, request.xmlReadFlags,
                            request.querySetName, index, ofMember, statsWuid);
}

void CHttpRequestAsyncFor::onException(IException *e, unsigned index)
{
    Owned<IException> caught(e);
    if (request.msgctx.beginAnew()) {
        beginsAnew = true;
        return;
    }
    StringBuffer message;
    e->errorMessage(message);
    request.logctx.logOperatorException(nullptr, nullptr, 0, "EXCEPTION: %s", message.text());
    if (turns)
        turns->waitFor(index);
    request.client->sendHttpException(request.httpHelper, e, request.queryName, false, int(index));
    failed = true;
}
