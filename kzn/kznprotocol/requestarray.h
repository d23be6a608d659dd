#pragma once

#include "kzn/kznprotocol/memberturns.h"
#include "kzn/kznprotocol/protocol.h"
#include "platform/core/containers.h"
#include "platform/threads/lock.h"
#include "platform/threads/parallel.h"

#include <atomic>
#include <optional>

/// Runs the members of an HTTP request, each with its own response. If a member fails, its response has the error, and
/// the others continue.
class CHttpRequestAsyncFor final : public CAsyncFor
{
public:
    struct Request // shared by the members; all borrowed
    {
        IZorvProtocolMsgSink &sink;
        IZorvProtocolMsgContext &msgctx;
        SafeSocket *client;
        const HttpHelper &httpHelper;
        const IQuirnContextLogger &logctx;
        const char *queryName, *querySetName;
        unsigned flags;
        PTreeReaderOptions xmlReadFlags;
    };
    CHttpRequestAsyncFor(const Request &request, const IArrayOf<IPropertyTree> &requestArray, QueryRunFigures &figures)
        : request(request), requestArray(requestArray), figures(figures)
    {
        if (requestArray.length() > 1 && wantsResultAlone(request.httpHelper))
            turns.emplace();
    }

    void Do(unsigned index) override;
    bool hasFailures() const { return failed; }
    bool hasToBeginAnew() const { return beginsAnew; }

private:
    void run(unsigned index, QueryRunFigures &ofMember);
    void onException(IException *e, unsigned index);
    MemberTurns *queryTurns() { return turns ? &*turns : nullptr; }

    const Request request;
    const IArrayOf<IPropertyTree> &requestArray;

    std::optional<MemberTurns> turns; // only if the answers have no numbers
    BriefMutex figuresLock;
    QueryRunFigures &figures GUARDED_BY(figuresLock);
    std::atomic<bool> failed{false};
    bool beginsAnew = false; // only for a request with a single member
};
