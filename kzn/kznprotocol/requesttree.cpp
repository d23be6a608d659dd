#include "kzn/kznprotocol/requesttree.h"
#include "kzn/kzn/errors.h"
#include "kzn/kznprotocol/queryname.h"
#include "platform/core/error.h"
#include "platform/runtime/conversions.h"
#include "platform/tree/json.h"
#include "platform/tree/xml.h"

static IPropertyTree *queryFirstChild(const IPropertyTree &tree) { return tree.queryChild("*"); }

static bool claimsSoap(const HttpHelper &http) { return beginsWithNoCase(http.queryContentType(), "application/soap"); }

constexpr int longestName = 100; // in messages

static const IPropertyTree *queryOtherChild(const IPropertyTree &parent, const IPropertyTree &first)
{
    for (const IPropertyTree &other : eachMatch(parent, "*"))
        if (&other != &first)
            return &other;
    return nullptr;
}

[[noreturn]] static void throwSeveralQueries(const char *kind, const IPropertyTree &first, const IPropertyTree &other)
{
    throwErrorf(MSGAUD_user, errorDataValue,
                "Malformed %s request (\"%.*s\" cannot follow \"%.*s\": a request is for one query)", kind, longestName,
                other.queryName(), longestName, first.queryName());
}

/// Refuses parameters without the query around them, and several requests in one object.
static void checkOneObject(const IPropertyTree &member, const IPropertyTree &sent)
{
    const char *name = member.queryName(), *text = member.queryText(nullptr);
    const bool isObject = !text || !*text || queryFirstChild(member);
    const IPropertyTree *other = queryOtherChild(sent, member);
    if (isObject && other && strcmp(other->queryName(), name) != 0)
        throwSeveralQueries("JSON", member, *other);
    if (!isObject || other)
        throwErrorf(MSGAUD_user, errorDataValue,
                    "Malformed JSON request (%.*s has to be one object with the query's parameters)", longestName,
                    name);
}

/// Gives the query the options of the element around it, unless it has its own.
static void takeOptions(const IPropertyTree &around, IPropertyTree &query)
{
    Owned<IPTreeAttributeIterator> option(around.getAttributes());
    for (bool valid = option->first(); valid; valid = option->next())
        if (!query.queryAttribute(option->queryName()))
            query.setAttribute(option->queryName(), option->queryValue());
}

/// Returns the command with its arguments. They are in the object that has its name, or they are all of the text.
/// Arguments in the URL count, too.
static Owned<IPropertyTree> unwrapCommand(Owned<IPropertyTree> sent, const HttpHelper &http, const char *command)
{
    if (IPropertyTree *named = strcmp(sent->queryName(), "__object__") == 0 ? queryFirstChild(*sent) : nullptr) {
        const char *colon = strchr(named->queryName(), ':');
        if (equalNoCase(colon ? colon + 1 : named->queryName(), command))
            sent.take(linked(named));
    }
    http.queryParameters().forEach([&](const char *name, const char *value) {
        if (*name == '@' && name[1] && !sent->queryAttribute(name))
            sent->setAttribute(name, value);
    });
    sent->rename(command);
    return sent;
}

/// Returns the query's element in the request of an HTTP client.
static Owned<IPropertyTree> unwrapHttpRequest(Owned<IPropertyTree> sent, const HttpHelper &http, const char *queryName)
{
    if (isControlPath(http))
        return unwrapCommand(std::move(sent), http, queryName);
    const char *root = sent->queryName();
    if (http.requestMarkup() == MarkupFmt_JSON) {
        if (strcmp(root, "__array__") == 0)
            throwError(errorDataValue, "JSON request array not implemented");
        if (strcmp(root, "__object__") != 0)
            return sent;
        Linked<IPropertyTree> body(queryFirstChild(*sent));
        if (!body)
            throwErrorf(MSGAUD_user, errorDataValue, "Malformed JSON request (missing Body): send {\"%.100s\": {}}",
                        queryName);
        checkOneObject(*body, *sent);
        takeOptions(*sent, *body);
        return body;
    }
    if (equalNoCase(root, "envelope")) {
        IPropertyTree *body = sent->queryChildNamed("Body");
        Linked<IPropertyTree> request(body ? queryFirstChild(*body) : nullptr);
        if (!request)
            throwError(errorDataValue, "Malformed SOAP request (missing Body)");
        if (const IPropertyTree *other = queryOtherChild(*body, *request))
            throwSeveralQueries("SOAP", *request, *other);
        sent = std::move(request);
    } else if (claimsSoap(http)) {
        throwError(errorDataValue, "Malformed SOAP request");
    }
    sent->setAttribute("@xmlns:m", nullptr);
    sent->rename(queryName);
    return sent;
}

/// Checks the nodes after the query's name in a URL, which select how to answer. Otherwise a misspelt word would be
/// ignored.
static void checkFurtherNodes(const std::vector<const char *> &pathNodes)
{
    for (size_t i = 2; i < pathNodes.size(); i++) {
        const char *node = pathNodes[i];
        if (!equalNoCase(node, "json") && !equalNoCase(node, "xml") && !strchr(node, '('))
            throwErrorf(MSGAUD_user, errorMalformedRequest,
                        "Unexpected /%.40s in the URL: only /json or /xml can follow the name of the query", node);
    }
}

static Owned<IPropertyTree> buildTree(HttpHelper &http, const StringBuffer &text, unsigned flags,
                                      PTreeReaderOptions options, const char *queryName)
{
    const std::vector<const char *> &pathNodes = http.queryPathNodes();
    if (http.requestMarkup() == MarkupFmt_URL) {
        if (pathNodes.size() < 2)
            throwNoQuery(http);
        checkFurtherNodes(pathNodes);
        const NameValueSet &fields = http.queryFormFields().count() ? http.queryFormFields() : http.queryParameters();
        return Owned<IPropertyTree>(createPTreeFromHttpParameters(pathNodes[1], fields, true, flags));
    }
    Owned<IPropertyTree> tree(
        http.requestMarkup() == MarkupFmt_JSON
            ? createPTreeFromJSONString(text.length(), text.text(), flags, options | ptr_keepEmptyArrays)
            : createPTreeFromXMLString(text.length(), text.text(), flags, options));
    if (tree && http.isHttp() && hasInputNode(http)) {
        StringArray nodes; // from the query on
        for (unsigned i = 1; i < pathNodes.size(); i++)
            nodes.append(pathNodes[i]);
        tree.take(createPTreeFromHttpPath(nodes, tree.detach(), flags));
    }
    if (!tree)
        throwError(errorDataValue, "Malformed request");
    return http.isHttp() ? unwrapHttpRequest(std::move(tree), http, queryName) : std::move(tree);
}

Owned<IPropertyTree> createQueryPTree(HttpHelper &http, const StringBuffer &text, unsigned flags,
                                      PTreeReaderOptions options, const char *queryName)
{
    Owned<IPropertyTree> tree = buildTree(http, text, flags, options, queryName);
    static constexpr char strip[] = "_stripWhitespaceFromStoredDataset";
    bool ignores = (options & ptr_ignoreWhiteSpace) != 0;
    if (http.requestMarkup() == MarkupFmt_URL || !tree->exists(strip) || tree->readBool(strip) == ignores)
        return tree;
    tree.clear(); // two trees of a large request would take too much memory
    options = ignores ? options & ~ptr_ignoreWhiteSpace : options | ptr_ignoreWhiteSpace;
    return buildTree(http, text, flags, options, queryName);
}

void throwNoQuery(const HttpHelper &http)
{
    throwError(MSGAUD_user, errorMalformedRequest,
               http.queryMethod() == HttpMethod::GET
                   ? "HTTP-GET Query not specified: the URL of a query is /QUERYSET/QUERY, such as /examples/hello"
                   : "Query not specified: if you send a form, or no body, name the query in the URL");
}

void checkContentType(const HttpHelper &http, const StringBuffer &text)
{
    if (http.queryMethod() != HttpMethod::POST)
        return;
    std::string_view body(text.text(), text.length());
    if (body.starts_with("\xEF\xBB\xBF"))
        body.remove_prefix(3);
    body.remove_prefix(std::min(body.find_first_not_of(" \t\r\n"), body.size()));
    const TextMarkupFormat read = http.requestMarkup();
    const bool isJson = body.starts_with('{') || body.starts_with('['), isXml = body.starts_with('<');
    if ((isJson && read != MarkupFmt_JSON) || (isXml && read != MarkupFmt_XML))
        throwErrorf(MSGAUD_user, errorMalformedRequest,
                    "The request is %s, so it needs the header \"Content-Type: %s\"", isJson ? "JSON" : "XML",
                    isJson ? "application/json" : "text/xml");
    // A form begins with "name=value", or with "--" before the parts that browsers make.
    if (read == MarkupFmt_XML && !body.empty() && (isalnum(byte(body.front())) || body.starts_with("--")))
        throwError(MSGAUD_user, errorMalformedRequest,
                   "The request is neither XML nor JSON. A form needs the header \"Content-Type: "
                   "application/x-www-form-urlencoded\"");
}

static bool wantsBlind(const IPropertyTree &request)
{
    return request.readBool("@blind") || request.readBool("_blind");
}

RequestIdentity::RequestIdentity(const IPropertyTree &request, bool isArray)
{
    auto readWishes = [this](const IPropertyTree &from) {
        if (!anyName(from, [](const char *name) { return *name == '@' || *name == '_'; }))
            return;
        hasOptions = true;
        isBlind |= wantsBlind(from);
        isDebug |= from.readBool("@debug");
        wantsStats |= from.readBool("@statsToWorkunit") || from.readBool("_statsToWorkunit");
    };
    if (isArray)
        for (const IPropertyTree &member : eachMatch(request, "*"))
            readWishes(member);
    readWishes(request);
    if (!hasOptions)
        return;
    uid = request.queryAttribute("@uid");
    if (!uid)
        if (const IPropertyTree *id = request.queryChildNamed("_TransactionId"))
            uid = id->queryText(nullptr);
    const IPropertyTree *trace = request.queryChildNamed("_trace");
    if (!trace)
        return;
    for (const char *name : {"traceparent", "Global-Id", "Caller-Id"})
        if (const char *value = trace->queryText(name))
            traceHeaders.set(name, value);
}

/// Refuses options that a member cannot have for itself, because the members share their log and their threads.
static void checkMember(const IPropertyTree &member)
{
    for (const char *option : {"@log", "@traceLevel", "@bindCores"})
        if (member.queryAttribute(option))
            throwErrorf(MSGAUD_user, errorDataValue, "A request in an array cannot have its own %s: send it by itself",
                        option);
}

/// Refuses attributes that are too long for options, because each member gets them.
static void checkShared(const IPropertyTree &request)
{
    constexpr size_t most = 4000;
    size_t length = 0;
    Owned<IPTreeAttributeIterator> attribute(request.getAttributes());
    for (bool valid = attribute->first(); valid; valid = attribute->next())
        length += strlen(attribute->queryName()) + strlen(attribute->queryValue());
    if (length > most)
        throwErrorf(MSGAUD_user, errorDataValue,
                    "The attributes of an array of requests are options of all its requests, and may have %zu "
                    "characters together, not %zu",
                    most, length);
}

void splitRequest(const IPropertyTree &request, const char *queryName, IArrayOf<IPropertyTree> &members)
{
    checkShared(request);
    StringBuffer memberName(queryName);
    memberName.append("Request");
    for (IPropertyTree &child : eachMatch(request, "*"))
        if (equalNoCase(child.queryName(), memberName.text())) {
            checkMember(child);
            members.append(linked(&child));
        } else if (*child.queryName() != '_') { // otherwise it is an option of the whole request
            throwErrorf(MSGAUD_user, errorDataValue, "Each request in a %sArray has to be named %s, not %.100s",
                        memberName.text(), memberName.text(), child.queryName());
        }
}

Owned<IPropertyTree> createMember(const IPropertyTree &request, const char *queryName,
                                  const IArrayOf<IPropertyTree> &members, unsigned index)
{
    Owned<IPropertyTree> member(copyElement(*members.item(index), queryName));
    takeOptions(request, *member);
    // Each member has its own debug session, "ada.0", "ada.1" and so on, because the members run in parallel.
    const char *idOfAll = request.queryAttribute("@uid");
    if (idOfAll && members.length() > 1 && member->readBool("@debug") &&
        strcmp(member->queryAttribute("@uid"), idOfAll) == 0)
        member->setAttribute("@uid", StringBuffer(idOfAll).append('.').append(index).text());
    return member;
}

std::string excerpt(std::string_view text, size32_t longest)
{
    const auto length = size32_t(text.size());
    return std::string(text.data(), rtlCutUtf8(length, text.data(), longest)) + (length > longest ? "..." : "");
}

void SanitizedText::set(const IPropertyTree *newTree, bool hideValues)
{
    tree.set(newTree);
    hidden = hideValues;
    written.clear();
    beginning.clear();
}

void SanitizedText::forEachPiece(Values values, size_t overlap, const std::function<bool(std::string_view)> &take) const
{
    if (tree)
        writeXMLPieces(tree.get(), values == Values::plain ? ptw_oneLine | ptw_plainValues : ptw_oneLine, overlap,
                       take);
    else
        take("");
}

const char *SanitizedText::text() const
{
    write(beginning, logFlags(), longestExcerpt);
    if (beginning.length() > longestExcerpt) {
        beginning.setLength(rtlCutUtf8(beginning.length(), beginning.text(), longestExcerpt));
        beginning.append("...");
    }
    return beginning.text();
}

const char *SanitizedText::write(StringBuffer &out, unsigned flags, size_t enough) const
{
    constexpr unsigned roomForMost = 250;
    if (!tree || !out.isEmpty())
        return out.text();
    out.ensureCapacity(roomForMost);
    toXML(tree.get(), out, 0, flags, enough);
    return out.text();
}
