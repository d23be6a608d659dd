#include "kzn/kznprotocol/response.h"
#include "kzn/kzn/errors.h"
#include "kzn/kznprotocol/memberturns.h"
#include "kzn/kznprotocol/resultswriter.h"
#include "platform/formats/xmlname.h"
#include "platform/runtime/textwriters.h"
#include "platform/tree/json.h"
#include "platform/tree/xml.h"
#include "platform/web/httpreply.h"
#include "platform/web/replybuffer.h"
#include "platform/web/safesocket.h"

namespace {

/// Reads what the nodes of a URL ask for: "result(a.b)" selects one result, "tag(x)" names its element.
void readChoice(const HttpHelper &http, ResultsStyle &style)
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
    if (!filter.isEmpty()) {
        StringArray names;
        splitList(filter.text(), '.', names);
        style.adaptiveRoot = names.length() != 0;
        style.resultFilter.set(names.length() ? names.item(0) : nullptr);
        style.onlyUseFirstRow = names.length() > 1 && equalNoCase(names.item(1), "row");
        if (tag.isEmpty())
            tag.append(style.resultFilter.get());
    }
    if (tag.isEmpty())
        return;
    StringBuffer element; // encodes the name, because the text comes from the client and becomes markup
    style.tagName.set(appendAsXmlName(element, tag.text()).text());
}

ResultsStyle styleOf(TextMarkupFormat mlFmt, unsigned protocolFlags, bool isHTTP, const HttpHelper &http,
                     PTreeReaderOptions xmlReadFlags)
{
    ResultsStyle style;
    style.mlFmt = mlFmt;
    style.isBlocked = protocolFlags & ProtocolFlag_Blocked;
    style.isRaw = protocolFlags & ProtocolFlag_NativeRaw;
    style.isHTTP = isHTTP;
    style.xmlReadFlags = xmlReadFlags;
    readChoice(http, style);
    return style;
}

class CZorvNativeProtocolResponse : public CInterfaceOf<IZorvNativeProtocolResponse>
{
public:
    CZorvNativeProtocolResponse(const char *queryName, SafeSocket *client, TextMarkupFormat mlFmt, unsigned flags,
                                bool isHTTP, const HttpHelper &http, const IContextLogger &logctx,
                                PTreeReaderOptions xmlReadFlags, MemberTurns *turns, const RowRules *rules)
        : client(client), queryName(queryName), logctx(logctx), protocolFlags(flags), isHTTP(isHTTP), turns(turns),
          rules(rules), results(client, logctx, styleOf(mlFmt, flags, isHTTP, http, xmlReadFlags))
    {
    }

    unsigned getFlags() const override { return protocolFlags; }
    IZorvProtocolResultsWriter *queryZorvResultsSection() override;
    void appendContent(TextMarkupFormat, const char *, const char *) override { throwInternalError(); }
    IXmlWriter *writeAppendContent(const char *) override { throwInternalError(); }
    void finalize(unsigned seqNo) override UNCHECKED_LOCKS; // the run has ended, so no other thread writes
    bool checkConnection() override { return !client || client->checkConnection(); }
    bool isAbandoned() const override { return client && client->isAbandoned(); }
    std::string getSender() const override
    {
        SocketEndpoint peer;
        StringBuffer text(" from ");
        if (client)
            client->querySocket()->getPeer(peer);
        return client ? peer.address.getText(text).text() : "";
    }
    void sendHeartBeat() override
    {
        if (client)
            client->sendHeartBeat(logctx);
    }
    void flush() override;
    bool takeBack() override UNCHECKED_LOCKS; // the run has ended, so no other thread writes
    void checkRows(const IRequestText &rows) const override
    {
        if (rules)
            rules->checkRows(rows);
    }
    SafeSocket *querySafeSocket() override { return client; }

protected:
    FlushingStringBuffer &queryAppendContentBuffer();
    bool isResultAlone() const { return results.style.adaptiveRoot; }
    /// These write what is around the results and the appended content of an HTTP reply.
    virtual void openEnvelope(StringBuffer &, unsigned) const {}
    virtual void closeEnvelope(StringBuffer &) const {}

    SafeSocket *const client;    // borrowed; null if the request has no client
    const char *const queryName; // borrowed
    const IContextLogger &logctx;
    const unsigned protocolFlags;
    const bool isHTTP;
    MemberTurns *const turns;    // borrowed; null: members answer when they have ended
    const RowRules *const rules; // borrowed; may be null

    CZorvNativeResultsWriter results;
    BriefMutex contentsCrit;                                             // taken before the client's lock
    IArrayOf<FlushingStringBuffer> contentsMap GUARDED_BY(contentsCrit); // appended content, in order
};

IZorvProtocolResultsWriter *CZorvNativeProtocolResponse::queryZorvResultsSection()
{
    if (isResultAlone() && client) {
        LockScope block(client->queryCrit());
        client->queryReply().setAdaptiveRoot(true);
    }
    return &results;
}

FlushingStringBuffer &CZorvNativeProtocolResponse::queryAppendContentBuffer()
{
    const ResultsStyle &style = results.style;
    Owned<FlushingStringBuffer> buffer(
        new FlushingStringBuffer(client, style.isBlocked, style.mlFmt, style.isRaw, isHTTP, logctx));
    if (!isHTTP)
        buffer->startBlock();
    LockScope block(contentsCrit);
    contentsMap.append(buffer.getLink());
    return *buffer;
}

void CZorvNativeProtocolResponse::flush()
{
    if (isHTTP)
        return; // nothing is sent before finalize, which closes everything
    results.flush();
    LockScope block(contentsCrit);
    for (FlushingStringBuffer *buffer : contentsMap)
        buffer->flush(true);
}

bool CZorvNativeProtocolResponse::takeBack()
{
    if (!isHTTP && client && client->bytesOut())
        return false;
    results.takeBack();
    for (FlushingStringBuffer *buffer : contentsMap)
        buffer->discard();
    contentsMap.clear();
    return true;
}

void CZorvNativeProtocolResponse::finalize(unsigned seqNo)
{
    flush();
    if (!client)
        return;
    if (!isHTTP)
        return client->write("\0\0\0", 4); // ends a native reply
    if (turns)
        turns->waitFor(seqNo);
    ReplyMemberScope member(*client);
    const bool hasEnvelope = !isResultAlone() && !(protocolFlags & ProtocolFlag_Control);
    if (hasEnvelope)
        openEnvelope(member.text, seqNo);
    const char *const delim = results.style.mlFmt == MarkupFmt_JSON ? "," : "";
    bool needDelimiter = false;
    results.finalize(delim, needDelimiter);
    if (isResultAlone())
        return;
    for (FlushingStringBuffer *buffer : contentsMap)
        writePayload(*client, *buffer, delim, needDelimiter);
    if (hasEnvelope)
        closeEnvelope(member.text);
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

private:
    void openEnvelope(StringBuffer &out, unsigned seqNo) const override
    {
        appendResponseTag(out, queryName, int(seqNo)).append("<Results><Result>");
    }
    void closeEnvelope(StringBuffer &out) const override
    {
        appendAsXmlName(out.append("</Result></Results></"), queryName).append("Response>");
    }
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

/// Appends a constant text without counting its length again, because each reply has these texts.
template <size_t size> static StringBuffer &appendLiteral(StringBuffer &out, const char (&text)[size])
{
    return out.append(size - 1, text);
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

private:
    void openEnvelope(StringBuffer &out, unsigned seqNo) const override
    {
        encodeJSON(strlen(queryName), queryName, out.append('"'));
        appendLiteral(out, "Response\":  {\"sequence\": ").append(seqNo);
        appendLiteral(out, ",\"Results\":  {");
    }
    void closeEnvelope(StringBuffer &out) const override { appendLiteral(out, "}}"); }
    FlushingStringBuffer &beginContent(const char *name)
    {
        FlushingStringBuffer &buffer = queryAppendContentBuffer();
        StringBuffer member;
        if (name && *name)
            buffer.append(appendJSONName(member, name).text());
        return buffer;
    }
};

} // namespace

bool wantsResultAlone(const HttpHelper &httpHelper)
{
    ResultsStyle style;
    readChoice(httpHelper, style);
    return style.adaptiveRoot;
}

IZorvProtocolResponse *createProtocolResponse(const char *queryName, SafeSocket *client, const HttpHelper &httpHelper,
                                              const IContextLogger &logctx, unsigned protocolFlags,
                                              PTreeReaderOptions xmlReadFlags, MemberTurns *turns,
                                              const RowRules *rules)
{
    if (protocolFlags & (ProtocolFlag_NativeRaw | ProtocolFlag_NativeAscii | ProtocolFlag_NativeCsv))
        return new CZorvNativeProtocolResponse(
            queryName, client, protocolFlags & ProtocolFlag_NativeCsv ? MarkupFmt_CSV : MarkupFmt_Unknown,
            protocolFlags, false, httpHelper, logctx, xmlReadFlags, nullptr, rules);
    bool isHTTP = httpHelper.isHttp();
    if (httpHelper.responseMarkup() == MarkupFmt_JSON)
        return new CZorvJsonResponse(queryName, client, MarkupFmt_JSON, protocolFlags, isHTTP, httpHelper, logctx,
                                     xmlReadFlags, turns, rules);
    return new CZorvXmlResponse(queryName, client, MarkupFmt_XML, protocolFlags, isHTTP, httpHelper, logctx,
                                xmlReadFlags, turns, rules);
}
