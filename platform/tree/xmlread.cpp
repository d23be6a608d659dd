#include "platform/core/hash.h"
#include "platform/core/threadend.h"
#include "platform/tree/markup.h"
#include "platform/tree/xml.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <unistd.h>

#include <expat.h>

// Newer versions of Expat have other names for what works everywhere but on Windows.
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"

// Expat parses the markup. The reader here stores the texts of the open elements, and decides which white space to
// keep.

namespace {

constexpr size_t usualPiece = 0x10000;
constexpr size_t largestPiece = 0x20000000; // Expat expects an int
constexpr size_t firstPulledPiece = 1024;   // a caller that pulls events may only want the first element

// These tags are put around a text without a root element. Input that closes the wrapper early is an error.
constexpr char wrapperStart[] = "<r>";
constexpr char wrapperEnd[] = "</r>";

bool isBlank(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }

// Keeps a parser for each thread, because creating one takes longer than reading a short request.
class ParserLoan
{
public:
    ParserLoan() : kept(ThreadsOwn<Kept>::get()), parser(std::exchange(kept.parser, nullptr))
    {
        if (!parser)
            parser = XML_ParserCreate(nullptr);
        if (!parser)
            throwOutOfMemory(0);
        static const unsigned long salt = [] {
            unsigned long value;
            secureRandom(sizeof(value), &value);
            return value | 1; // 0 would mean that there is no salt
        }();
        XML_SetHashSalt(parser, salt);
    }
    ParserLoan(const ParserLoan &) = delete;
    ParserLoan &operator=(const ParserLoan &) = delete;
    ~ParserLoan()
    {
        // A parser is not kept if it has grown with its input. There may already be a kept one if this thread was using
        // two parsers at once.
        if (!kept.parser && !large && XML_ParserReset(parser, nullptr))
            kept.parser = parser;
        else
            XML_ParserFree(parser);
    }
    operator XML_Parser() const { return parser; }

    bool large = false;

private:
    struct Kept
    {
        XML_Parser parser = nullptr;
        ~Kept()
        {
            if (parser)
                XML_ParserFree(parser);
        }
    };

    Kept &kept;
    XML_Parser parser;
};

class XMLReader final : public MarkupReader
{
public:
    XMLReader(MarkupInput input, MarkupTarget &target, PTreeReaderOptions options, size_t firstPiece = firstPulledPiece)
        : input(std::move(input)), target(target), ignoreWhiteSpace(options & ptr_ignoreWhiteSpace),
          ignoreNameSpaces(options & ptr_ignoreNameSpaces), noRoot(options & ptr_noRoot), piece(firstPiece)
    {
        XML_SetUserData(parser, this);
        XML_SetElementHandler(parser, onStart, onEnd);
        XML_SetCharacterDataHandler(parser, onText);
        XML_SetEntityDeclHandler(parser, onEntity);
        XML_SetSkippedEntityHandler(parser, onSkippedEntity);
        XML_SetExternalEntityRefHandler(parser, onExternalEntity);
        XML_SetAttlistDeclHandler(parser, onAttributeList);
    }

    bool advance() override
    {
        std::string_view text = input.next(piece);
        std::string beginning;
        if (noRoot && !started) {
            for (beginning = text; !text.empty() && endsInDeclaration(beginning); beginning += text)
                text = input.next(piece);
            text = startWithoutRoot(beginning);
            if (text.empty()) // so far there was only the declaration
                text = input.next(piece);
        }
        started = true;
        if (text.empty()) {
            if (noRoot) {
                closing = true;
                parse(wrapperEnd, false);
            }
            parse({}, true);
            return false;
        }
        parse(text, false);
        fed += text.size();
        parser.large = fed > 0x100000;
        // If a token is cut at the end of a piece, the parser reads it again from its start. So the pieces grow with
        // the token. Otherwise a long token would take quadratic time.
        XML_Index done = XML_GetCurrentByteIndex(parser);
        size_t pending = done < 0 ? 0 : size_t(fed + (noRoot ? sizeof(wrapperStart) - 1 : 0)) - size_t(done);
        piece = std::min(std::max(std::min(piece * 2, usualPiece), pending), largestPiece);
        return true;
    }

    offset_t startOffset() const override
    {
        return offset_t(XML_GetCurrentByteIndex(parser)) + skipped - (noRoot ? sizeof(wrapperStart) - 1 : 0);
    }
    offset_t endOffset() const override { return startOffset() + offset_t(XML_GetCurrentByteCount(parser)); }

private:
    struct Open
    {
        // Where the element's text starts; everything after it belongs to the element, because inner elements have
        // ended.
        size_t text;
        size_t keptFrom; // white space from character references is between these two offsets, and is never removed
        size_t keptTo;
        bool binary;
    };

    // Returns whether the text ends within a possible XML declaration, because a stream may return any number of bytes.
    // A text that is too long for a declaration does not count.
    static bool endsInDeclaration(std::string_view text)
    {
        constexpr std::string_view mark = "\xEF\xBB\xBF", start = "<?xml ";
        if (text.starts_with(mark))
            text.remove_prefix(mark.size());
        else if (mark.starts_with(text))
            return true;
        return text.size() < firstPulledPiece && text.substr(0, start.size()) == start.substr(0, text.size()) &&
               text.find("?>") == std::string_view::npos;
    }

    // Removes an XML declaration, which is only allowed at the very start. There the wrapper has to be.
    std::string_view startWithoutRoot(std::string_view text)
    {
        if (text.starts_with("\xEF\xBB\xBF"))
            skipped = 3;
        if (text.substr(skipped).starts_with("<?xml ")) {
            size_t end = text.find("?>", skipped);
            if (end == std::string_view::npos)
                throwReadError(errorXML, {}, "unfinished declaration");
            skipped = end + 2;
        }
        parse(wrapperStart, false);
        return text.substr(skipped);
    }

    void parse(std::string_view text, bool last)
    {
        if (XML_Parse(parser, text.data(), int(text.size()), last) == XML_STATUS_OK)
            return;
        if (failure)
            std::rethrow_exception(std::exchange(failure, nullptr));
        fail(XML_ErrorString(XML_GetErrorCode(parser)));
    }

    MarkupPosition position() const
    {
        return {startOffset(), XML_GetCurrentLineNumber(parser), XML_GetCurrentColumnNumber(parser) + 1};
    }
    [[noreturn]] void fail(const char *reason) const { throwReadError(errorXML, position(), reason); }

    // Exceptions must not pass through Expat. So they are stored and thrown after it has returned.
    template <class F> void guarded(F work)
    {
        if (failure)
            return;
        try {
            work();
        } catch (...) {
            failure = std::current_exception();
            XML_StopParser(parser, XML_FALSE);
        }
    }
    static XMLReader &self(void *data) { return *static_cast<XMLReader *>(data); }

    static void XMLCALL onStart(void *data, const XML_Char *name, const XML_Char **attributes)
    {
        self(data).guarded([&] { self(data).start(name, attributes); });
    }
    static void XMLCALL onEnd(void *data, const XML_Char *)
    {
        self(data).guarded([&] { self(data).end(); });
    }
    static void XMLCALL onText(void *data, const XML_Char *text, int length)
    {
        self(data).guarded([&] { self(data).addText(text, size_t(length)); });
    }
    void refuse(const char *reason)
    {
        guarded([&] { fail(reason); });
    }
    static void XMLCALL onEntity(void *data, const XML_Char *, int, const XML_Char *, int, const XML_Char *,
                                 const XML_Char *, const XML_Char *, const XML_Char *)
    {
        self(data).refuse("entity declarations are not accepted");
    }
    static void XMLCALL onSkippedEntity(void *data, const XML_Char *, int) { self(data).refuse("unknown entity"); }
    static int XMLCALL onExternalEntity(XML_Parser parser, const XML_Char *, const XML_Char *, const XML_Char *,
                                        const XML_Char *)
    {
        self(XML_GetUserData(parser)).refuse("external references are not accepted");
        return XML_STATUS_ERROR;
    }
    // Refuses default values of attributes. If many short elements repeated a long default value, they would need
    // unlimited memory.
    static void XMLCALL onAttributeList(void *data, const XML_Char *, const XML_Char *, const XML_Char *,
                                        const XML_Char *defaultValue, int)
    {
        if (defaultValue)
            self(data).refuse("attribute defaults are not accepted");
    }

    void start(const char *name, const char **attributes)
    {
        if (noRoot && !insideWrapper) {
            insideWrapper = true;
            return;
        }
        if (open.size() == maxPTreeDepth)
            throwTooDeep(position());
        endPiece();
        open.push_back({text.size(), text.size(), text.size(), false});

        std::string_view shown = name;
        if (ignoreNameSpaces)
            shown.remove_prefix(shown.find(':') + 1); // without a prefix, npos + 1 is 0
        target.begin(shown);
        for (; *attributes; attributes += 2) {
            if (attributes[0] == binaryAttribute && attributes[1] == binaryEncoding)
                open.back().binary = true;
            else
                target.attribute(attributes[0], attributes[1]);
        }
        target.beginContent();
        pieceStart = text.size();
    }

    void end()
    {
        if (open.empty()) {
            if (!closing)
                fail("end tag without a start tag");
            return;
        }
        endPiece();
        Open element = open.back();
        open.pop_back();
        std::string_view content = std::string_view(text).substr(element.text);
        if (ignoreWhiteSpace)
            content = trimmed(content, element);
        if (element.binary) {
            if (!decodeBase64(content, decoded))
                fail("invalid base64 content");
            content = decoded;
        }
        target.end(content, element.binary);
        text.resize(element.text);
        pieceStart = text.size();
    }

    void addText(const char *added, size_t length)
    {
        if (open.empty()) { // this text is between the elements of a text without a root
            if (!std::all_of(added, added + length, isBlank))
                fail("text outside of an element");
            return;
        }
        if (text.size() + length - open.back().text >= UINT32_MAX)
            throwTooDeep(position());
        text.append(added, length);
        if (length == 1 && ignoreWhiteSpace && isBlank(*added) && comesFromReference()) {
            Open &element = open.back();
            if (element.keptFrom == element.keptTo)
                element.keptFrom = text.size() - 1;
            element.keptTo = text.size();
        }
    }

    bool comesFromReference() const
    {
        int at = 0, size = 0;
        const char *context = XML_GetInputContext(parser, &at, &size);
        return context && at < size &&
               (context[at] == '&' || (!context[at] && at + 1 < size && context[at + 1] == '&'));
    }

    // Removes white space between two tags, because it is only layout.
    void endPiece()
    {
        if (!ignoreWhiteSpace || open.empty() || open.back().keptTo > pieceStart)
            return;
        for (size_t i = pieceStart; i < text.size(); ++i)
            if (!isBlank(text[i]))
                return;
        text.resize(pieceStart);
    }

    static std::string_view trimmed(std::string_view content, const Open &element)
    {
        size_t keptTo = element.keptTo - element.text;
        size_t end = content.size();
        while (end > keptTo && isBlank(content[end - 1]))
            --end;
        size_t layout = content.find_first_of("\r\n", end);
        content = content.substr(0, layout);

        size_t keptFrom = keptTo ? element.keptFrom - element.text : content.size();
        size_t start = 0;
        while (start < keptFrom && isBlank(content[start]))
            ++start;
        return content.substr(start);
    }

    ParserLoan parser;
    MarkupInput input;
    MarkupTarget &target;
    const bool ignoreWhiteSpace;
    const bool ignoreNameSpaces;
    const bool noRoot;
    bool started = false;
    bool insideWrapper = false;
    bool closing = false;
    size_t piece;
    uint64_t fed = 0;
    size_t skipped = 0; // the length of a declaration that is not passed to Expat
    std::vector<Open> open;
    std::string text;      // the texts of the open elements, one after another
    size_t pieceStart = 0; // where the text after the latest tag starts
    std::string decoded;
    std::exception_ptr failure;
};

} // namespace

bool parsesAsXMLName(std::string_view name)
{
    ParserLoan parser;
    return XML_Parse(parser, "<", 1, false) && XML_Parse(parser, name.data(), int(name.size()), false) &&
           XML_Parse(parser, "/>", 2, true);
}

IPropertyTree *createPTreeFromXMLString(size32_t len, const char *text, unsigned flags, PTreeReaderOptions options)
{
    TreeTarget tree(flags, options);
    XMLReader reader(MarkupInput(len, text), tree, options & ~ptr_noRoot, usualPiece);
    while (reader.advance()) {
    }
    return tree.detachRoot();
}

IPropertyTree *createPTreeFromXMLString(const char *text, unsigned flags, PTreeReaderOptions options)
{
    size_t length = text ? strlen(text) : 0;
    if (length > UINT32_MAX)
        throwTooDeep({});
    return createPTreeFromXMLString(size32_t(length), text, flags, options);
}

IPropertyTree *tryPTreeFromXMLString(size32_t len, const char *text, unsigned flags)
{
    try {
        return createPTreeFromXMLString(len, text, flags, ptr_ignoreWhiteSpace);
    } catch (IException *e) {
        Owned<IException> failure(e);
        if (!dynamic_cast<IPTreeReadException *>(e))
            throw failure.detach();
        return nullptr;
    }
}

namespace {

class FileStream final : public CInterfaceOf<ISimpleReadStream>
{
public:
    explicit FileStream(const char *path) : path(path), file(::open(path, O_RDONLY | O_CLOEXEC))
    {
        if (file < 0)
            fail("open");
    }
    ~FileStream() override
    {
        if (file >= 0)
            ::close(file);
    }
    size_t read(size_t length, void *data) override
    {
        for (;;) {
            ssize_t got = ::read(file, data, length);
            if (got >= 0)
                return size_t(got);
            if (errno != EINTR)
                fail("read");
        }
    }

private:
    [[noreturn]] void fail(const char *action) const
    {
        int code = errno;
        throwErrorf(code, "Cannot %s %s: %s", action, path.get(), strerror(code));
    }

    StringAttr path;
    int file;
};

} // namespace

IPropertyTree *createPTreeFromXMLFile(const char *path, unsigned flags, PTreeReaderOptions options)
{
    Owned<ISimpleReadStream> file(new FileStream(path));
    TreeTarget tree(flags, options);
    XMLReader reader(MarkupInput(file.get()), tree, options & ~ptr_noRoot, usualPiece);
    while (reader.advance()) {
    }
    return tree.detachRoot();
}

IPTreePullReader *createXMLPullReader(size32_t len, const char *text, IPTreeNotifyEvent &to, PTreeReaderOptions options)
{
    return new PullReader<XMLReader>(MarkupInput(len, text), to, options);
}

IPTreePullReader *createXMLPullReader(ISimpleReadStream *source, IPTreeNotifyEvent &to, PTreeReaderOptions options)
{
    return new PullReader<XMLReader>(MarkupInput(source), to, options);
}
