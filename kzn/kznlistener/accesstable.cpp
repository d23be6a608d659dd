#include "kzn/kznlistener/accesstable.h"
#include "kzn/kzn/errors.h"
#include "kzn/kznprotocol/protocol.h"
#include "platform/core/pattern.h"

#include <algorithm>
#include <vector>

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
    const size_t longestMatch = queries.longestMatch();

    bool allows(bool isBlind) const { return isBlind ? allowBlind : allow; }
    bool fits(std::string_view text) const { return queries.found(text.size(), text.data()); }
    /// Sets `found` to the last of the rules that fits the request, and leaves only the rules after it.
    static void findLast(std::vector<const Rule *> &rules, const IRequestText &request, IRequestText::Values values,
                         const Rule *&found);
    /// Clients on this machine may come from 127.0.0.1 or from ::1.
    bool holdsFor(const IpAddress &peer) const
    {
        return subnet.contains(peer) || (peer.isLoopback() && !peer.isIPv4() && subnet.contains(IpAddress(0x7F000001)));
    }
};

void AccessTable::Rule::findLast(std::vector<const Rule *> &rules, const IRequestText &request,
                                 IRequestText::Values values, const Rule *&found)
{
    if (rules.empty())
        return;
    if (!request.isReadable()) {
        found = rules.back();
        return rules.clear();
    }
    size_t overlap = 0; // so that each match is whole in one of the pieces
    for (const Rule *rule : rules)
        overlap = std::max(overlap, rule->longestMatch);
    request.forEachPiece(values, overlap, [&](std::string_view piece) {
        const auto last =
            std::find_if(rules.rbegin(), rules.rend(), [piece](const Rule *rule) { return rule->fits(piece); });
        if (last != rules.rend()) {
            found = *last;
            rules.erase(rules.begin(), last.base());
        }
        return !rules.empty();
    });
}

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
    if (ip && !IpAddress().setNumeric(ip))
        throwErrorf(MSGAUD_operator, errorInvalidRule,
                    "Invalid ip \"%.100s\": write an address such as 10.1.2.3. For a network, write its mask, too: "
                    "ip: 10.1.2.0 and mask: 255.255.255.0",
                    ip);
    if (!subnet.set(ip ? ip : "0.0.0.0", mask ? mask : ip ? oneAddress : "0.0.0.0"))
        throwError(errorInvalidRule, "Invalid mask");
    std::unique_ptr<Rule> rule(
        new Rule{allow, allowBlind, subnet, {query ? query : ".*", true, true}, errorMsg ? errorMsg : "", errorCode});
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
    // The rules after it that also read the text. A client can put any word there. This may lock the client out, but
    // must never let it in.
    std::vector<const Rule *> readers;
    for (const Rule *rule = first.load(std::memory_order_acquire); rule;
         rule = rule->next.load(std::memory_order_acquire)) {
        if (!rule->holdsFor(peer))
            continue;
        if (rule->fits(queryName)) {
            decisive = rule;
            readers.clear();
        } else if (rule->seeksText && !rule->allows(isBlind)) {
            readers.push_back(rule);
        }
    }
    Rule::findLast(readers, queryText, IRequestText::Values::plain, decisive);
    std::erase_if(readers, [](const Rule *rule) { return !rule->seeksEntities; });
    Rule::findLast(readers, queryText, IRequestText::Values::encoded, decisive);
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
