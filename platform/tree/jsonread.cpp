#include "platform/tree/json.h"
#include "platform/tree/markup.h"

#include <algorithm>

#include <rapidjson/error/en.h>
#include <rapidjson/reader.h>

// RapidJSON reads strings and other single values. The reader here handles the structure around them, so that a caller
// can stop after any event.

namespace {

bool isBlank(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }

// Reads objects with plain members in one pass, as most items of a long list are. Plain members have names and strings
// of printable ASCII without escapes, numbers without an exponent, or words. The JSONReader reads everything else.
class PlainObjects
{
public:
    PlainObjects(const char *at, const char *end) : at(at), end(end) {}

    // Returns the position after the last object that was taken.
    const char *position() const { return at; }
    const std::vector<NamedText> &queryMembers() const { return members; }
    bool hasSameNames() const { return sameNames; } // whether the names are those of the object before

    // Takes the next object, with the comma before it unless it is the first of its list. Does not take empty objects.
    // If it returns false, it has not moved on, but the names are lost.
    bool takeNext(bool isFirst)
    {
        const char *const start = at;
        sameNames = true;
        if ((isFirst || takes(',')) && takes('{') && takeMembers() && !members.empty())
            return true;
        at = start;
        return false;
    }

private:
    bool takes(char c)
    {
        if (at != end && *at == c) {
            ++at;
            return true;
        }
        return at != end && isBlank(*at) && takesBehindBlanks(c);
    }
    bool takesBehindBlanks(char c)
    {
        while (at != end && isBlank(*at))
            ++at;
        if (at == end || *at != c)
            return false;
        ++at;
        return true;
    }
    bool takeMembers()
    {
        size_t count = 0;
        if (!takes('}')) {
            do {
                std::string_view name;
                // The name must not be empty, because a new entry's name is empty, too.
                if (!takes('"') || !takeString(name) || name.empty() || !takes(':'))
                    return false;
                if (count == members.size())
                    members.emplace_back();
                NamedText &member = members[count++];
                if (member.name != name) {
                    if (name[0] == '@' || name[0] == '#')
                        return false;
                    member.name = name;
                    sameNames = false;
                }
                if (!takeValue(member.text))
                    return false;
            } while (takes(','));
            if (!takes('}'))
                return false;
        }
        sameNames = sameNames && count == members.size();
        members.resize(count);
        return true;
    }
    bool takeValue(std::string_view &text)
    {
        if (takes('"'))
            return takeString(text);
        const char *const from = at; // the blanks were already skipped
        if (takeNumber()) {
            text = {from, size_t(at - from)};
            return true;
        }
        at = from;
        for (std::string_view word : {"true", "false", "null"})
            if (std::string_view(at, size_t(end - at)).starts_with(word)) {
                at += word.size();
                text = word == "null" ? std::string_view() : word;
                return true;
            }
        return false;
    }
    bool takeString(std::string_view &text) // starts after the first quote
    {
        text = {at, plainJSONLength(size_t(end - at), at)};
        at += text.size();
        return at != end && *at++ == '"';
    }
    bool takeDigits()
    {
        const char *const from = at;
        at = std::find_if(from, end, [](char c) { return unsigned(c - '0') >= 10; });
        return at != from;
    }
    bool takeNumber()
    {
        at += at != end && *at == '-';
        const char *const digits = at;
        if (!takeDigits() || (*digits == '0' && at != digits + 1))
            return false;
        if (at == end || *at != '.')
            return true;
        ++at;
        return takeDigits();
    }

    const char *at, *const end;
    std::vector<NamedText> members;
    bool sameNames = false;
};

// Provides the text in the form that RapidJSON requires, and tracks the position. A zero byte stands for the end,
// because JSON has no zero bytes outside of strings.
class JSONStream
{
public:
    using Ch = char;

    explicit JSONStream(MarkupInput input) : input(std::move(input))
    {
        refill();
        if (std::string_view(at, size_t(end - at)).starts_with("\xEF\xBB\xBF")) // skips a byte order mark
            at += 3;
        if (at == end)
            refill();
    }

    char Peek() const { return at == end ? '\0' : *at; }
    char Take()
    {
        if (at == end)
            return '\0';
        char c = *at++;
        if (at == end)
            refill();
        return c;
    }
    size_t Tell() const { return before + size_t(at - start); }

    bool atEnd() const { return at == end; }
    void skipBlanks()
    {
        while (isBlank(Peek()))
            Take();
    }
    // Takes a string with its quotes if it has no escapes, because then it needs no decoding. Otherwise takes nothing.
    // `room` gets a copy unless the text stays where it is.
    bool takePlainString(std::string &room, std::string_view &out)
    {
        const char *from = at + 1;
        const char *to = from + plainJSONLength(size_t(end - from), from);
        if (to == end || *to != '"')
            return false;
        out = {from, size_t(to - from)};
        if (!input.isInMemory())
            out = room.assign(out);
        at = to;
        Take();
        return true;
    }
    // Takes an integer, which needs no decoding, either. The end of the integer must be in the same piece of input.
    bool takePlainInteger(std::string &out)
    {
        const char *digits = at + (at < end && *at == '-');
        const char *to = digits;
        while (to < end && *to >= '0' && *to <= '9')
            ++to;
        if (to == end || to == digits || (*digits == '0' && to != digits + 1) || !strchr(",]} \t\r\n", *to) || !*to)
            return false;
        out.assign(at, to);
        at = to;
        return true;
    }
    // Calls take(PlainObjects &), which may take any number of objects.
    template <class F> void takePlainObjects(F take)
    {
        PlainObjects objects(at, end);
        take(objects);
        at = objects.position();
        if (at == end)
            refill();
    }
    MarkupPosition position() const
    {
        MarkupPosition here{Tell(), lines + 1, 0};
        offset_t lineStart = countLines(at, here.line, lastLineStart);
        here.column = here.offset - lineStart + 1;
        return here;
    }

    // RapidJSON requires these functions but calls them only when it decodes in place.
    char *PutBegin() { return nullptr; }
    void Put(char) {}
    size_t PutEnd(char *) { return 0; }

private:
    offset_t countLines(const char *to, uint64_t &line, offset_t lineStart) const
    {
        for (const char *c = start; c != to && (c = static_cast<const char *>(memchr(c, '\n', size_t(to - c)))); ++c) {
            ++line;
            lineStart = before + size_t(c - start) + 1;
        }
        return lineStart;
    }
    void refill()
    {
        lastLineStart = countLines(end, lines, lastLineStart);
        before += size_t(end - start);
        std::string_view text = input.next(SIZE_MAX);
        start = at = text.data();
        end = start + text.size();
    }

    MarkupInput input;
    const char *start = nullptr;
    const char *at = nullptr;
    const char *end = nullptr;
    offset_t before = 0; // how many bytes earlier pieces had
    uint64_t lines = 0;  // how many lines ended in earlier pieces
    offset_t lastLineStart = 0;
};

struct ScalarHandler : rapidjson::BaseReaderHandler<rapidjson::UTF8<>, ScalarHandler>
{
    std::string &text;
    bool isNull = false;

    explicit ScalarHandler(std::string &text) : text(text) {}
    bool set(std::string_view value)
    {
        text = value;
        return true;
    }
    bool Null()
    {
        isNull = true;
        return set({});
    }
    bool Bool(bool value) { return set(value ? "true" : "false"); }
    bool RawNumber(const char *value, rapidjson::SizeType length, bool) { return set({value, length}); }
    bool String(const char *value, rapidjson::SizeType length, bool) { return set({value, length}); }
};

class JSONReader final : public MarkupReader
{
public:
    JSONReader(MarkupInput input, MarkupTarget &target, PTreeReaderOptions options)
        : stream(std::move(input)), target(target), noRoot(options & ptr_noRoot),
          keepsEmptyArrays(options & ptr_keepEmptyArrays), allowsZeros(options & ptr_allowZeros)
    {
        open.reserve(8); // few texts are nested more deeply
    }

    bool advance() override
    {
        stream.skipBlanks();
        eventStart = stream.Tell();
        if (open.empty())
            return nextRoot();
        Open &container = open.back();
        if (container.kind == memberItems && takeRecords(container))
            return true;
        char closing = container.kind == object ? '}' : ']';
        if (stream.Peek() == closing) {
            stream.Take();
            close();
            return true;
        }
        if (container.hasItems) {
            expect(',', container.kind == object ? "missing , or } after a member" : "missing , or ] after an item");
            stream.skipBlanks();
        }
        isFirstItem = !std::exchange(container.hasItems, true) && container.kind == memberItems;
        eventStart = stream.Tell();
        if (container.kind == object)
            member();
        else if (container.kind == memberItems)
            value(repeatedName(container.name), false);
        else
            value({}, false);
        return true;
    }
    offset_t startOffset() const override { return eventStart; }
    offset_t endOffset() const override { return stream.Tell(); }

private:
    static constexpr size_t usualName = 256;

    enum Kind
    {
        object,       // is an element
        memberItems,  // the array of a member: it is not an element, and its items get the name of the member
        namelessItems // an array that is an element itself
    };
    struct Open
    {
        explicit Open(Kind kind, std::string name = {}) : kind(kind), name(std::move(name)) {}
        Kind kind;
        std::string name; // only for memberItems
        std::string text; // the text of "#value"
        bool hasItems = false;
        bool contentBegun = false;
        bool binary = false;
        bool isFirstItem = false;       // for objects: whether it is the first item of a member's array
        std::vector<std::string> lists; // for objects: names of members that are arrays
        // These are only for memberItems.
        bool hasObjects = false, hasNulls = false;
    };

    [[noreturn]] void fail(const char *reason) const { throwReadError(errorJSON, stream.position(), reason); }
    void expect(char c, const char *otherwise)
    {
        if (stream.Peek() != c)
            fail(otherwise);
        stream.Take();
    }

    bool nextRoot()
    {
        if (stream.atEnd()) {
            if (!hasRoot && !noRoot)
                fail("the text is empty");
            return false;
        }
        if (hasRoot && !noRoot)
            fail("text after the root");
        if (stream.Peek() != '{' && stream.Peek() != '[')
            fail("the root is not an object or an array");
        hasRoot = true;
        value({}, false);
        return true;
    }

    void member()
    {
        if (stream.Peek() != '"')
            fail("missing name of a member");
        scalar();
        std::string name = text;
        stream.skipBlanks();
        expect(':', "missing : after the name of a member");
        stream.skipBlanks();

        bool isAttribute = name.size() > 1 && name[0] == '@';
        if (isAttribute || name == "#value") {
            if (stream.Peek() == '{' || stream.Peek() == '[')
                fail("an attribute or #value has to be a single value");
            bool isNull = scalar();
            if (!isAttribute)
                open.back().text += text;
            else if (std::string_view(name).substr(1) == binaryAttribute && text == binaryEncoding)
                open.back().binary = true;
            else if (!isNull)
                target.attribute(std::string_view(name).substr(1), text);
            return;
        }
        beginContent();
        value(std::move(name), true);
    }

    // Returns the name for an item of an array. Each item gets a copy of the array's name. So a long name with many
    // short items would need unlimited memory.
    std::string repeatedName(const std::string &name)
    {
        constexpr uint64_t mostRepeated = 0x4000000;
        if (name.size() > usualName && (repeated += name.size()) > mostRepeated)
            throwTooDeep(stream.position());
        return name;
    }

    // Passes the next items of a list as records, as long as they are plain and the target accepts records. Returns
    // false if there were none.
    bool takeRecords(Open &list)
    {
        if (depth + 1 >= maxPTreeDepth || list.name.size() > usualName || !target.takesRecords(list.name))
            return false;
        bool taken = false;
        stream.takePlainObjects([&](PlainObjects &objects) {
            for (; objects.takeNext(!list.hasItems); list.hasItems = list.hasObjects = taken = true)
                target.record(list.name, objects.queryMembers(), taken && objects.hasSameNames());
        });
        return taken;
    }

    // Returns whether the value is blank and the only item of an array. Such a value is stored in a child of the
    // element that has the array's name. Otherwise the element would look like an empty array (see isObject).
    bool isLoneBlank(std::string_view content)
    {
        return isFirstItem && isParameter(open.back().name) && trimBlanks(content).empty() && isArrayOver();
    }
    bool isLoneEmptyRow()
    {
        const Open &row = open.back();
        return row.isFirstItem && !row.hasItems && isParameter(open[open.size() - 2].name) && isArrayOver();
    }
    bool isArrayOver()
    {
        stream.skipBlanks();
        return stream.Peek() == ']';
    }
    void addWithin(const char *name, std::string_view content)
    {
        target.begin(name);
        target.beginContent();
        target.end(content, false);
    }

    void beginContent()
    {
        if (!std::exchange(open.back().contentBegun, true))
            target.beginContent();
    }

    // Reads a value. The name is empty for the root and for items of an array that has no name.
    void value(std::string name, bool isMember)
    {
        char c = stream.Peek();
        const bool isItem = !isMember && !open.empty() && open.back().kind == memberItems, named = isMember || isItem;
        if (isItem && c == '{')
            open.back().hasObjects = true;
        if (c == '[' && isMember) {
            if (keepsEmptyArrays)
                refuseSecondList(name);
            stream.Take();
            open.emplace_back(memberItems, std::move(name));
        } else if (c == '{' || c == '[') {
            if (depth == maxPTreeDepth)
                throwTooDeep(stream.position());
            stream.Take();
            target.begin(named ? std::string_view(name) : c == '{' ? "__object__" : "__array__");
            ++depth;
            open.emplace_back(c == '{' ? object : namelessItems);
            open.back().isFirstItem = isFirstItem && c == '{';
            if (c == '[')
                beginContent();
        } else {
            std::string_view content;
            const bool isNull = scalar(content, allowsZeros);
            if (isItem && isNull)
                open.back().hasNulls = true;
            if (depth == maxPTreeDepth)
                throwTooDeep(stream.position());
            target.begin(named ? std::string_view(name) : "__item__");
            target.beginContent();
            if (!isNull && isLoneBlank(content))
                addWithin("Item", std::exchange(content, {}));
            target.end(content, false);
        }
    }

    /// Refuses a list that a request gives twice, because the query would get the rows of both. Only compares the first
    /// lists of an object, so that a client cannot make this slow.
    void refuseSecondList(const std::string &name)
    {
        constexpr size_t mostCompared = 16;
        std::vector<std::string> &lists = open.back().lists;
        if (std::any_of(lists.begin(), lists.end(),
                        [&](const std::string &other) { return equalNoCase(other.c_str(), name.c_str()); }))
            fail(("the list " + name.substr(0, usualName) + " is given twice").c_str());
        if (lists.size() < mostCompared)
            lists.push_back(name);
    }

    static bool isParameter(const std::string &name)
    {
        return !equalNoCase(name.c_str(), "Row") && !equalNoCase(name.c_str(), "Item") &&
               !endsWith(name.c_str(), "Request");
    }

    void close()
    {
        if (open.back().kind != memberItems) {
            beginContent();
            if (isLoneEmptyRow())
                addWithin("Row", {});
            else if (keepsEmptyArrays && open.back().kind == object && !open.back().hasItems)
                target.emptyObject();
            Open &element = open.back();
            if (element.binary) {
                if (!decodeBase64(element.text, text))
                    fail("invalid base64 content");
                element.text.swap(text);
            }
            target.end(element.text, element.binary);
            --depth;
        } else if (keepsEmptyArrays && open.back().hasObjects && open.back().hasNulls) {
            // A null is no row. With a text among them, these items cannot be read as rows. But the query may ignore
            // them.
            target.begin(open.back().name);
            target.beginContent();
            target.end("null", false);
        } else if (keepsEmptyArrays && !open.back().hasItems && isParameter(open.back().name)) {
            target.begin(open.back().name);
            target.beginContent();
            target.end({}, false);
        } else if (!open.back().hasItems) {
            target.emptyArray(open.back().name);
        }
        open.pop_back();
    }

    /// Returns whether there is a second half of a surrogate pair without the first one. The parser accepts it, but it
    /// is not valid UTF-8.
    static bool hasLoneSurrogate(std::string_view text)
    {
        for (size_t at = 0; (at = text.find('\xED', at)) != text.npos; ++at)
            if (at + 1 < text.size() && uint8_t(text[at + 1]) >= 0xA0)
                return true;
        return false;
    }

    bool scalar() // reads into `text`; returns true for null
    {
        std::string_view content;
        const bool isNull = scalar(content, false);
        if (content.data() != text.data())
            text = content;
        return isNull;
    }
    bool scalar(std::string_view &content, bool mayHoldZeros) // the result is valid until the next value is read
    {
        if (stream.Peek() == '"' && stream.takePlainString(text, content))
            return false;
        const bool isNull = (stream.Peek() == '"' || !stream.takePlainInteger(text)) && decode(mayHoldZeros);
        content = text;
        return isNull;
    }
    bool decode(bool mayHoldZeros)
    {
        bool isNumber = stream.Peek() == '-' || (stream.Peek() >= '0' && stream.Peek() <= '9');
        ScalarHandler handler(text);
        constexpr unsigned flags = rapidjson::kParseStopWhenDoneFlag | rapidjson::kParseNumbersAsStringsFlag |
                                   rapidjson::kParseValidateEncodingFlag;
        if (!parser.Parse<flags>(stream, handler))
            fail(parser.GetParseErrorCode() == rapidjson::kParseErrorDocumentEmpty
                     ? "the text ends where a value is expected"
                     : rapidjson::GetParseError_En(parser.GetParseErrorCode()));
        if (!mayHoldZeros && text.find('\0') != std::string::npos)
            fail("zero character in a string");
        if (!mayHoldZeros && hasLoneSurrogate(text))
            fail(rapidjson::GetParseError_En(rapidjson::kParseErrorStringUnicodeSurrogateInvalid));
        char next = stream.Peek();
        if (isNumber && !stream.atEnd() && !isBlank(next) && next != ',' && next != ']' && next != '}')
            fail("invalid number");
        return handler.isNull;
    }

    JSONStream stream;
    MarkupTarget &target;
    const bool noRoot, keepsEmptyArrays, allowsZeros;
    bool hasRoot = false;
    unsigned depth = 0; // how many elements are open
    offset_t eventStart = 0;
    bool isFirstItem = false; // whether the current value is the first item of a member's array
    uint64_t repeated = 0;    // the total length of the long names that items got from their arrays
    std::vector<Open> open;
    std::string text;
    rapidjson::Reader parser;
};

} // namespace

bool isObject(const IPropertyTree &element)
{
    const PTree &tree = *PTree::of(&element);
    if (tree.isEmptyObject())
        return true;
    const bool mayBeItem = tree.childCount() == 1;
    return tree.forEachChild([mayBeItem](PTree &child) {
        return !mayBeItem || child.nameView() != "Item" || child.childCount() ||
               !trimBlanks(child.contentView()).empty();
    });
}

IPropertyTree *createPTreeFromJSONString(size32_t len, const char *text, unsigned flags, PTreeReaderOptions options)
{
    TreeTarget tree(flags, options);
    JSONReader reader(MarkupInput(len, text), tree, options & ~ptr_noRoot);
    while (reader.advance()) {
    }
    return tree.detachRoot();
}

IPropertyTree *createPTreeFromJSONString(const char *text, unsigned flags, PTreeReaderOptions options)
{
    size_t length = text ? strlen(text) : 0;
    if (length > UINT32_MAX)
        throwTooDeep({});
    return createPTreeFromJSONString(size32_t(length), text, flags, options);
}

IPTreePullReader *createJSONPullReader(size32_t len, const char *text, IPTreeNotifyEvent &to,
                                       PTreeReaderOptions options)
{
    return new PullReader<JSONReader>(MarkupInput(len, text), to, options);
}

IPTreePullReader *createJSONPullReader(ISimpleReadStream *source, IPTreeNotifyEvent &to, PTreeReaderOptions options)
{
    return new PullReader<JSONReader>(MarkupInput(source), to, options);
}
