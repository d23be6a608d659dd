// Commands for files, and for what is cached of them.
#include "kzn/kzncontrol/command.h"
#include "kzn/kzncontrol/handlers.h"
#include "kzn/kznfile/filecache.h"
#include "platform/index/keycache.h"
#include "platform/tree/tree.h"

void clearIndexCache(const ControlCall &call) { clearKeyStoreCache(call.request.readBool("@clearAll", true)); }
void getIndexMetrics(const ControlCall &call) { getIndexMetrics(call.reply); }
void resetIndexMetrics(const ControlCall &) { resetIndexMetrics(); }

void closeLocalExpired(const ControlCall &) { queryFileCache()->closeExpired(false); }
void closeRemoteExpired(const ControlCall &) { queryFileCache()->closeExpired(true); }
void closeExpired(const ControlCall &call)
{
    closeLocalExpired(call);
    closeRemoteExpired(call);
}

void resetAgentFiles(const ControlCall &) { releaseAgentDynamicFileCache(); }

void getNumFilesToProcess(const ControlCall &call)
{
    call.reply.appendFormat("<FilesToProcess value='%u'/>", queryFileCache()->numFilesToCopy());
}

void listFileOpenErrors(const ControlCall &call)
{
    queryFileCache()->forEachFileError([&](const char *name, const char *type) {
        encodeXML(name, call.reply.append("<file><name>")).append("</name><type>");
        encodeXML(type, call.reply).append("</type></file>");
    });
}

void getCacheInfo(const ControlCall &call)
{
    if (call.request.readBool("@clear"))
        return queryFileCache()->clearOsCache();
    constexpr int allChannels = -1;
    int channel = call.request.readInt("@channel", allChannels);
    call.reply.append(" <CacheInfo");
    if (channel != allChannels)
        call.reply.appendFormat(" channel='%u'", unsigned(channel));
    StringBuffer info;
    queryFileCache()->reportOsCache(info, unsigned(channel));
    encodeXML(info.text(), call.reply.append(">\n")).append(" </CacheInfo>\n");
}

void setCacheInfo(const ControlCall &call)
{
    for (const IPropertyTree &info : eachMatch(call.request, ".//CacheInfo"))
        queryFileCache()->warmOsCache(info.queryText(nullptr));
}
