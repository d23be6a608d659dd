#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/pieces.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/control.h"
#include "platform/runtime/textwriters.h"

// TRACE: writes some of the rows to the log of the query, and passes all of them on.

namespace {

class CQuirnServerTraceActivity : public SeeksThrough<>
{
public:
    CQuirnServerTraceActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                              IProbeManager *probeManager)
        : SeeksThrough(ctx, factory, probeManager)
    {
        REQUIRE_AS(meta.hasXML(), "meta.hasXML()");
    }

    bool isPassThrough() const override { return true; }
    void onCreate(IHVundArg *newColocalParent) override
    {
        CQuirnServerActivity::onCreate(newColocalParent);
        traceEnabled = ctx->queryOptions().traceEnabled && !isBlind();
    }

protected:
    void begin() override
    {
        keepLimit = 0;
        if (!traceEnabled || !helper.canMatchAny())
            return;
        keepLimit = helper.getKeepLimit();
        if (keepLimit == NotFound)
            keepLimit = ctx->queryOptions().traceLimit;
        skip = helper.getSkip();
        restartSample();
        name.reset(helper.getName());
    }

    const void *pass(const void *taken, bool) override
    {
        quirnmem::OwnedRow row(taken);
        if (row) {
            if (keepLimit && wrapped([&] { return helper.accepts(row.get()); }))
                traceAccepted(row.get());
            ++processed;
        }
        return row.detach();
    }

private:
    void traceAccepted(const void *row)
    {
        if (skip) {
            --skip;
            return;
        }
        if (sample) {
            --sample;
            return;
        }
        CommonXmlWriter xml(XWFnoindent);
        meta.queryMeta()->toXML(static_cast<const byte *>(row), xml);
        const char *tag = name ? name.get() : "Row";
        CTXLOG("TRACE: <%s>%s<%s>", tag, xml.str(), tag);
        --keepLimit;
        restartSample();
    }
    void restartSample()
    {
        unsigned interval = helper.getSample();
        sample = interval ? interval - 1 : 0;
    }

    IHVundTraceArg &helper = helperOf<IHVundTraceArg>();
    RtlText name;           // null stands for "Row"
    unsigned keepLimit = 0; // number of rows that may still be logged
    unsigned skip = 0;      // number of accepted rows to skip first
    unsigned sample = 0;    // number of accepted rows to skip before the next one is logged
    bool traceEnabled = false;
};

} // namespace

ServerActivityCreator *const createQuirnServerTraceActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerTraceActivity>>;
