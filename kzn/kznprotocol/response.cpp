#include "kzn/kznprotocol/response.h"
#include "kzn/kzn/errors.h"
#include "kzn/kznprotocol/resultswriter.h"
#include "platform/formats/xmlname.h"
#include "platform/tree/json.h"
#include "platform/tree/xml.h"
#include "platform/web/httpreply.h"
#include "platform/web/replybuffer.h"
#include "platform/web/safesocket.h"

namespace {

/// What the nodes of a URL ask of the reply.
struct ResultChoice
{
    explicit ResultChoice(const HttpHelper &http);

    StringArray resultFilter; // "result(a.b)": the names
    StringAttr rootTag;       // "tag(x)", else the first of them
};

ResultChoice::ResultChoice(const HttpHelper &http)
{
    StringBuffer filter, tag;
    for (size_t i = 2; i < http.queryPathNodes().size(); i++) {
        const char *node = http.queryPathNodes()[i];
        if (strncmp(node, "result(", 7) == 0) {
            filter.clear();
            checkParseUrlPathNodeValue(node, "result", filter);
        } else if (strncmp(node, "tag(", 4) == 0) {
            tag.clear();
            checkParseUrlPathNodeValue(node, "tag", tag);
        }
    }
    if (!filter.isEmpty())
        splitList(filter.text(), '.', resultFilter);
    if (tag.isEmpty() && resultFilter.length())
        tag.append(resultFilter.item(0));
    if (tag.isEmpty())
        return;
    StringBuffer element; // the text comes from the client and becomes markup
    rootTag.set(appendAsXmlName(element, tag.text()).text());
}

class CZorvNativeProtocolResponse : public CInterfaceOf<IZorvNativeProtocolResponse>
{
public:
    CZorvNativeProtocolResponse(const char *queryName, SafeSocket *client, TextMarkupFormat mlFmt, unsigned flags,
                                bool isHTTP, const HttpHelper &http, const IContextLogger &logctx,
                                PTreeReaderOptions xmlReadFlags)
        : client(client), queryName(queryName), choice(http), logctx(logctx), mlFmt(mlFmt), xmlReadFlags(xmlReadFlags),
          protocolFlags(flags), isHTTP(isHTTP)
    {
    }

    unsigned getFlags() const override { return protocolFlags; }
    IZorvProtocolResultsWriter *queryZorvResultsSection() override;
    void appendContent(TextMarkupFormat, const char *, const char *) override { throwInternalError(); }
    IXmlWriter *writeAppendContent(const char *) override { throwInternalError(); }
    void finalize(unsigned seqNo) override;
    bool checkConnection() override { return !client || client->checkConnection(); }
    bool isAbandoned() const override { return client && client->isAbandoned(); }
    void sendHeartBeat() override
    {
        if (client)
            client->sendHeartBeat(logctx);
    }
    void flush() override;
    SafeSocket *querySafeSocket() override { return client; }

protected:
    FlushingStringBuffer &queryAppendContentBuffer();
    bool hasEnvelope() const { return !isResultAlone() && !(protocolFlags & ProtocolFlag_Control); }
    bool isResultAlone() const { return choice.resultFilter.length() != 0; }
    const char *queryFilter() const { return isResultAlone() ? choice.resultFilter.item(0) : nullptr; }

    SafeSocket *const client; // borrowed; null for a request without one
    const StringAttr queryName;
    const ResultChoice choice;
    const IContextLogger &logctx;
    const TextMarkupFormat mlFmt;
    const PTreeReaderOptions xmlReadFlags;
    const unsigned protocolFlags;
    const bool isHTTP;

    // Taken before the client's lock
    CriticalSection contentsCrit;
    Owned<CZorvNativeResultsWriter> results GUARDED_BY(contentsCrit);
    IArrayOf<FlushingStringBuffer> contentsMap GUARDED_BY(contentsCrit); // appended content, in order
};

IZorvProtocolResultsWriter *CZorvNativeProtocolResponse::queryZorvResultsSection()
{
    LockScope block(contentsCrit);
    if (results)
        return results.get();
    ResultsStyle style;
    style.mlFmt = mlFmt;
    style.isBlocked = protocolFlags & ProtocolFlag_Blocked;
    style.isRaw = protocolFlags & ProtocolFlag_NativeRaw;
    style.isHTTP = isHTTP;
    style.xmlReadFlags = xmlReadFlags;
    style.tagName = choice.rootTag;
    if (isResultAlone()) {
        style.adaptiveRoot = true;
        style.resultFilter.set(queryFilter());
        style.onlyUseFirstRow = choice.resultFilter.length() > 1 && equalNoCase(choice.resultFilter.item(1), "row");
        if (client)
            client->setAdaptiveRoot(true);
    }
    results.take(new CZorvNativeResultsWriter(client, logctx, std::move(style)));
    return results.get();
}

FlushingStringBuffer &CZorvNativeProtocolResponse::queryAppendContentBuffer()
{
    bool isBlocked = protocolFlags & ProtocolFlag_Blocked;
    Owned<FlushingStringBuffer> buffer(
        mlFmt == MarkupFmt_JSON ? new FlushingJsonBuffer(client, isBlocked, isHTTP, false, logctx)
                                : new FlushingStringBuffer(client, isBlocked, mlFmt,
                                                           protocolFlags & ProtocolFlag_NativeRaw, isHTTP, logctx));
    buffer->isSoap = isHTTP;
    if (!isHTTP)
        buffer->startBlock();
    LockScope block(contentsCrit);
    contentsMap.append(buffer.getLink());
    return *buffer;
}

void CZorvNativeProtocolResponse::flush()
{
    LockScope block(contentsCrit);
    if (results)
        results->flush();
    for (FlushingStringBuffer *buffer : contentsMap)
        buffer->flush(true);
}

void CZorvNativeProtocolResponse::finalize(unsigned)
{
    flush();
    if (client && !isHTTP)
        client->write("\0\0\0", 4); // ends a native reply
}

class CZorvXmlResponse final : public CZorvNativeProtocolResponse
{
public:
    using CZorvNativeProtocolResponse::CZorvNativeProtocolResponse;

    void appendContent(TextMarkupFormat markup, const char *content, const char *name) override
    {
        StringBuffer converted;
        if (markup == MarkupFmt_JSON) {
            Owned<IPropertyTree> tree(createPTreeFromJSONString(content, ipt_fast, ptr_ignoreWhiteSpace));
            content = toXML(tree.get(), converted).text();
        } else if (markup != MarkupFmt_XML) {
            return;
        }
        beginContent(name, "\n").append(content);
    }
    IXmlWriter *writeAppendContent(const char *name) override
    {
        return createIXmlWriterExt(0, 1, &beginContent(name, ""), WTStandard);
    }
    void finalize(unsigned seqNo) override;

private:
    FlushingStringBuffer &beginContent(const char *name, const char *lineEnd)
    {
        FlushingStringBuffer &buffer = queryAppendContentBuffer();
        if (!name || !*name)
            return buffer;
        StringBuffer opening, closing("</");
        buffer.append(appendXMLOpenTag(opening, name).append(lineEnd).text());
        buffer.setClosingText(closing.append(name).append('>').append(lineEnd).text());
        return buffer;
    }
};

void CZorvXmlResponse::finalize(unsigned seqNo)
{
    if (!isHTTP) {
        CZorvNativeProtocolResponse::finalize(seqNo);
        return;
    }
    LockScope block(contentsCrit);
    ReplyMemberScope member(*client);
    if (hasEnvelope())
        appendResponseTag(member.text, queryName.get(), int(seqNo)).append("<Results><Result>");
    if (results)
        results->finalize(nullptr, queryFilter(), nullptr);
    if (isResultAlone())
        return;
    for (FlushingStringBuffer *buffer : contentsMap)
        writePayload(*client, *buffer);
    if (hasEnvelope())
        appendAsXmlName(member.text.append("</Result></Results></"), queryName.get()).append("Response>");
}

class CZorvJsonResponse final : public CZorvNativeProtocolResponse
{
public:
    using CZorvNativeProtocolResponse::CZorvNativeProtocolResponse;

    void appendContent(TextMarkupFormat markup, const char *content, const char *name) override
    {
        StringBuffer converted;
        if (markup == MarkupFmt_XML) {
            StringBuffer document("<Control>"); // there may be several elements
            document.append(content).append("</Control>");
            Owned<IPropertyTree> tree(createPTreeFromXMLString(document.text(), ipt_fast, ptr_ignoreWhiteSpace));
            content = toJSON(tree.get(), converted).text();
        } else if (markup != MarkupFmt_JSON) {
            return;
        }
        beginContent(name).append(content);
    }
    IXmlWriter *writeAppendContent(const char *name) override
    {
        FlushingStringBuffer &buffer = beginContent(name);
        if (name && *name) {
            buffer.append("{");
            buffer.setClosingText("}");
        }
        return createIXmlWriterExt(XWFnoindent, 1, &buffer, WTJSONRootless);
    }
    void finalize(unsigned seqNo) override;

private:
    FlushingStringBuffer &beginContent(const char *name)
    {
        FlushingStringBuffer &buffer = queryAppendContentBuffer();
        StringBuffer member;
        if (name && *name)
            buffer.append(appendJSONName(member, name).text());
        return buffer;
    }
};

void CZorvJsonResponse::finalize(unsigned seqNo)
{
    if (!isHTTP) {
        CZorvNativeProtocolResponse::finalize(seqNo);
        return;
    }
    LockScope block(contentsCrit);
    ReplyMemberScope member(*client);
    bool needDelimiter = false;
    if (hasEnvelope()) {
        encodeJSON(queryName.length(), queryName.get(), member.text.append('"'));
        member.text.append("Response\":  {\"sequence\": ").append(seqNo).append(",\"Results\":  {");
    }
    if (results)
        results->finalize(",", queryFilter(), &needDelimiter);
    if (isResultAlone())
        return;
    for (FlushingStringBuffer *buffer : contentsMap)
        writePayload(*client, *buffer, ",", &needDelimiter);
    if (hasEnvelope())
        member.text.append("}}");
}

} // namespace

IZorvProtocolResponse *createProtocolResponse(const char *queryName, SafeSocket *client, const HttpHelper &httpHelper,
                                              const IContextLogger &logctx, unsigned protocolFlags,
                                              PTreeReaderOptions xmlReadFlags)
{
    if (protocolFlags & (ProtocolFlag_NativeRaw | ProtocolFlag_NativeAscii | ProtocolFlag_NativeCsv))
        return new CZorvNativeProtocolResponse(
            queryName, client, protocolFlags & ProtocolFlag_NativeCsv ? MarkupFmt_CSV : MarkupFmt_Unknown,
            protocolFlags, false, httpHelper, logctx, xmlReadFlags);
    bool isHTTP = httpHelper.isHttp();
    if (httpHelper.responseMarkup() == MarkupFmt_JSON)
        return new CZorvJsonResponse(queryName, client, MarkupFmt_JSON, protocolFlags, isHTTP, httpHelper, logctx,
                                     xmlReadFlags);
    return new CZorvXmlResponse(queryName, client, MarkupFmt_XML, protocolFlags, isHTTP, httpHelper, logctx,
                                xmlReadFlags);
}
