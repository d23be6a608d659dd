// Commands that show what the node serves.
#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzncontrol/command.h"
#include "kzn/kzncontrol/configuration.h"
#include "kzn/kzncontrol/handlers.h"
#include "kzn/kznplan/debugging.h"
#include "kzn/kznplan/queryoptions.h"
#include "platform/core/error.h"
#include "platform/debugger/debugger.h"
#include "platform/tree/xml.h"

void badFormat() { throwError(errorUnsupportedFormat, "Badly formated control query"); }
void throwUnknownQuery(const char *id) { throwErrorf(errorUnknownQuery, "Unknown query %s", id); }

const char *needQueryId(const ControlCall &call)
{
    const IPropertyTree *query = call.request.queryChildNamed("Query");
    const char *id = query ? query->queryAttribute("@id") : nullptr;
    if (!id || !*id)
        throwError(errorUnsupportedFormat,
                   "Badly formated control query: it needs an element <Query id='NAME'/>. A URL "
                   "cannot carry it, so send the command as XML (docs/control.md)");
    return id;
}

Owned<IQueryFactory> findQuery(const char *id, const ControlCall &call, IArrayOf<IQueryFactory> *agentQueries)
{
    return Owned<IQueryFactory>(globalPackageSetManager->getQuery(id, nullptr, agentQueries, call.logctx));
}

void needLoaded(const IQueryFactory &query)
{
    if (query.loadFailed())
        query.checkSuspended();
}

void getQuery(const ControlCall &call)
{
    const char *id = call.request.queryAttribute("@id");
    if (!id || !*id)
        throwError(errorArgumentMissing, "No query name specified");
    Owned<IQueryFactory> query(findQuery(id, call));
    if (!query)
        throwUnknownQuery(id);
    needLoaded(*query);
    Owned<IPropertyTree> graphs(query->cloneQueryXGMML());
    graphs->setAttribute("@quirnName", quirnName.text());
    toXML(graphs.get(), call.reply);
}

void getQueryWarningTime(const ControlCall &call)
{
    Owned<IQueryFactory> query(findQuery(needQueryId(call), call));
    if (query)
        call.reply.appendFormat("<QueryTimeWarning val='%u'/>", query->queryOptions().warnTimeLimit);
}

void listActiveQueries(const ControlCall &call)
{
    queryQuirnDebugSessionManager()->forEach([&](IDebuggerContext &session) {
        encodeXML(session.queryQueryName(), call.reply.append(" <Query id='"));
        encodeXML(session.queryDebugId(), call.reply.append("' uid='"));
        call.reply.append("' debug='1'/>\n");
    });
}

void listActivityMetrics(const ControlCall &call)
{
    forEachBinding([&](const CQuirnPackageSetWatcher::Binding &binding) {
        forEachQuerySet(binding, [&](const CQuirnQuerySetManager &queries, int) {
            queries.forEachQuery([&](const char *, IQueryFactory *query) { query->getActivityMetrics(call.reply); });
        });
        return true;
    });
}

// ---- Which queries there are -----------------------------------------------------------------------------------

static void appendNamedQuery(const char *id, bool full, const ControlCall &call)
{
    IArrayOf<IQueryFactory> agentQueries;
    Owned<IQueryFactory> query(findQuery(id, call, &agentQueries));
    if (query)
        query->getQueryInfo(call.reply, full, &agentQueries, call.logctx);
    else
        encodeXML(id, call.reply.append(" <Query id=\"")).append("\" error=\"Query not found\"/>\n");
}

static void appendAllQueries(const CLoadedQueries &loaded, bool full, const ControlCall &call)
{
    loaded.server->forEachQuery([&](const char *id, IQueryFactory *query) {
        IArrayOf<IQueryFactory> agentQueries;
        loaded.agents->getQueries(id, agentQueries);
        query->getQueryInfo(call.reply, full, &agentQueries, call.logctx);
    });
    loaded.server->forEachAlias([&](const char *alias, IQueryFactory *query) {
        encodeXML(alias, call.reply.append(" <Alias id='")).append("' query='");
        encodeXML(query->queryQueryName(), call.reply).append("'/>\n");
    });
}

static void appendQueries(bool full, const ControlCall &call)
{
    call.reply.append("<Queries reporting='1'>\n");
    if (call.request.queryChildNamed("Query")) {
        for (const IPropertyTree &query : eachMatch(call.request, "Query"))
            if (const char *id = query.queryAttribute("@id"))
                appendNamedQuery(id, full, call);
    } else {
        forEachBinding([&](const CQuirnPackageSetWatcher::Binding &binding) {
            if (binding.isActive())
                appendAllQueries(*binding.queries, full, call);
            return true;
        });
    }
    call.reply.append("</Queries>\n");
}

void listQueries(const ControlCall &call) { appendQueries(false, call); }
void listQueriesWithFiles(const ControlCall &call) { appendQueries(true, call); }

void listPackages(const ControlCall &call)
{
    StringBuffer &reply = call.reply;
    reply.append("<PackageSets>\n");
    forEachBinding([&](const CQuirnPackageSetWatcher::Binding &binding) {
        encodeXML(binding.manager->queryPackageId(), reply.append(" <PackageSet id=\"")).append("\" querySet=\"");
        encodeXML(binding.manager->queryQuerySetName(), reply).append('"');
        const StringArray &parts = binding.manager->queryPackages().getPartIds();
        reply.append(parts.length() ? ">\n" : "/>\n");
        for (unsigned i = 0; i < parts.length(); ++i)
            encodeXML(parts.item(i), reply.append("  <Part id='")).append("'/>\n");
        if (parts.length())
            reply.append(" </PackageSet>\n");
        return true;
    });
    reply.append("</PackageSets>\n");
}
