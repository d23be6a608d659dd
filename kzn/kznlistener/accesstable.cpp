#include "kzn/kznlistener/accesstable.h"
#include "kzn/kzn/errors.h"
#include "kzn/kznprotocol/protocol.h"
#include "platform/core/pattern.h"

static constexpr int noCode = -1;

struct AccessTable::Rule
{
    bool allow, allowBlind;
    IpSubnet subnet;
    TextPattern queries;
    StringAttr errorMsg;
    int errorCode;
    std::atomic<Rule *> next{nullptr};
    /// False for names like `^control:`, so most requests need not be written out for the rules.
    const bool seeksText = queries.mayFindBehind('<');
    const bool seeksEntities = strchr(queries.source(), '&'); // it may be written for XML, such as AT&amp;T

    bool allows(bool isBlind) const { return isBlind ? allowBlind : allow; }
    bool fits(const char *queryName, const IRequestText &queryText, bool isBlind) const
    {
        // A client can put any word into the text. This may lock the client out, but must never let it in.
        return finds(queryName) || (seeksText && !allows(isBlind) && finds(queryText));
    }
    /// Clients on this machine may come from 127.0.0.1 or from ::1.
    bool holdsFor(const IpAddress &peer) const
    {
        return subnet.contains(peer) || (peer.isLoopback() && !peer.isIPv4() && subnet.contains(IpAddress(0x7F000001)));
    }

private:
    bool finds(const IRequestText &request) const
    {
        return finds(request.withPlainValues()) || (seeksEntities && finds(request.whole()));
    }
    bool finds(const char *text) const { return queries.found(strlen(text), text); }
};

AccessTable::~AccessTable()
{
    for (Rule *rule = first; rule;)
        delete std::exchange(rule, rule->next);
}

void AccessTable::add(bool allow, bool allowBlind, const char *ip, const char *mask, const char *query,
                      const char *errorMsg, int errorCode)
{
    if (!ip && mask)
        throwError(errorInvalidRule, "ip not specified");
    IpSubnet subnet;
    const char *oneAddress = ip && strchr(ip, ':') ? "ffff:ffff:ffff:ffff:ffff:ffff:ffff:ffff" : "255.255.255.255";
    if (!subnet.set(ip ? ip : "0.0.0.0", mask ? mask : ip ? oneAddress : "0.0.0.0"))
        throwError(errorInvalidRule, "Invalid mask");
    std::unique_ptr<Rule> rule(
        new Rule{allow, allowBlind, subnet, {query ? query : ".*", true}, errorMsg ? errorMsg : "", errorCode});
    LockScope block(adding);
    std::atomic<Rule *> *end = &first;
    while (Rule *last = end->load(std::memory_order_relaxed))
        end = &last->next;
    end->store(rule.release(), std::memory_order_release);
}

[[noreturn]] static void refuse(const IpAddress &peer, const char *queryName, const char *queryText, const char *reason,
                                int code)
{
    StringBuffer message, decoded, host, codeText;
    decodeXML(strlen(queryText), queryText, decoded);
    peer.getText(host);
    if (code != noCode)
        codeText.appendFormat("errorCode = %d : ", code);
    if (*reason)
        message.appendFormat("Cannot run %s : %s from host %s because %s %s", queryName, decoded.text(), host.text(),
                             codeText.text(), reason);
    else
        message.appendFormat("Access to %s : %s from host %s is not allowed %s", queryName, decoded.text(), host.text(),
                             codeText.text());
    throwError(code == noCode ? errorAccessDenied : code, message.text());
}

void AccessTable::check(const IpAddress &peer, const char *queryName, const IRequestText &queryText, bool isBlind,
                        bool quotesText) const
{
    const Rule *decisive = nullptr;
    for (const Rule *rule = first.load(std::memory_order_acquire); rule;
         rule = rule->next.load(std::memory_order_acquire))
        if (rule->holdsFor(peer) && rule->fits(queryName, queryText, isBlind))
            decisive = rule;
    if (decisive && !decisive->allows(isBlind))
        refuse(peer, queryName, quotesText ? queryText.text() : "", decisive->errorMsg.get(), decisive->errorCode);
}

void AccessTable::report(StringBuffer &info) const
{
    info.append("<ACCESSINFO>\n");
    for (const Rule *rule = first.load(std::memory_order_acquire); rule;
         rule = rule->next.load(std::memory_order_acquire)) {
        info.appendFormat("<AccessInfo  allow='%d' allowBlind='%d' base='", rule->allow, rule->allowBlind);
        rule->subnet.getBaseText(info).append("' mask='");
        rule->subnet.getMaskText(info).append("' filter='");
        encodeXML(rule->queries.source(), info).append("' errorMsg='");
        encodeXML(rule->errorMsg.get(), info).appendFormat("' errorCode='%d'/>\n", rule->errorCode);
    }
    info.append("</ACCESSINFO>\n");
}
