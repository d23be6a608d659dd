/*
 * Splits lines of CSV into fields, and writes fields as lines of CSV. CSVSplitter::init puts all
 * quotes, separators, terminators and escapes into one list of tokens, and find tells which of
 * them begins at a position. Line walks over the text with find and hands each field to addColumn,
 * as a view into the line or into `unescaped`. The stream variant of splitLine only peeks, in
 * growing pieces, so the caller has to skip lineSize() bytes before the next line. CSVOutputStream
 * collects a line in its own text, from beginLine to endLine.
 */
#include "platform/formats/csv.h"
#include "platform/core/error.h"
#include "platform/core/runscope.h"
#include "platform/io/stream.h"

#include <algorithm>
#include <utility>

// ---- Reading ---------------------------------------------------------------------------------------------------

void CSVSplitter::init(unsigned maxColumns, ICsvParameters *parameters, const char *quotes, const char *separators,
                       const char *terminators, const char *escapes)
{
    tokens.clear();
    addTokens(quotes, quote, &ICsvParameters::quoteAt, parameters);
    addTokens(separators, separator, &ICsvParameters::separatorAt, parameters);
    addTokens(terminators, terminator, &ICsvParameters::terminatorAt, parameters);
    addTokens(escapes, escape, &ICsvParameters::escapeAt, parameters);
    // The longest token has to be tried first, or "\r" would hide "\r\n". The sort is stable, so
    // if the same text is both quote and escape, it is found as a quote, which was added earlier.
    std::stable_sort(tokens.begin(), tokens.end(),
                     [](const Token &left, const Token &right) { return left.text.size() > right.text.size(); });
    std::fill(std::begin(startsToken), std::end(startsToken), false);
    // Lets find pass most bytes with one look at the table. addTokens drops empty texts, so there
    // is a first character.
    for (const Token &token : tokens)
        startsToken[byte(token.text[0])] = true;
    longestToken = tokens.empty() ? 1 : tokens.front().text.size();
    lengths.resize(maxColumns);
    data.resize(maxColumns);
    reset();
}

void CSVSplitter::addTokens(const char *list, Kind kind, const char *(ICsvParameters::*at)(unsigned),
                            ICsvParameters *parameters)
{
    auto add = [&](const std::string &text) {
        if (!text.empty())
            tokens.push_back({text, kind});
    };
    if (!list) {
        for (unsigned i = 0; const char *text = (parameters->*at)(i); ++i)
            add(text);
        return;
    }
    std::string text;
    for (; *list; ++list) {
        // The list \,,\t gives two tokens: the escaped comma is text, the next comma ends the
        // token, and \t becomes a tab. A backslash at the very end stands for itself.
        if (*list == ',') {
            add(text);
            text.clear();
        } else if (*list == '\\' && list[1]) {
            ++list;
            text += *list == 't' ? '\t' : *list == 'r' ? '\r' : *list == 'n' ? '\n' : *list;
        } else {
            text += *list;
        }
    }
    add(text);
}

void CSVSplitter::reset()
{
    std::fill(lengths.begin(), lengths.end(), 0);
    // Columns that the line lacks point to an empty text, never to null.
    std::fill(data.begin(), data.end(), "");
    column = allColumns = 0;
    // The strings stay in the deque and are used again for the next line.
    usedUnescaped = 0;
    lineLength = 0;
}

CSVSplitter::Found CSVSplitter::find(const char *at, const char *end) const
{
    if (!startsToken[byte(*at)])
        return {plain, 1};
    // A token that is cut off by `end` is not found. A caller that sees only a part of the text
    // has to allow for that.
    for (const Token &token : tokens)
        if (token.text.size() <= size_t(end - at) && memcmp(at, token.text.data(), token.text.size()) == 0)
            return {token.kind, size32_t(token.text.size())};
    return {plain, 1};
}

void CSVSplitter::addColumn(const char *from, const char *to)
{
    // Counted even if there is no room for the column, as getColumns sizes its arrays by this.
    ++allColumns;
    if (column >= lengths.size())
        return;
    data[column] = from;
    lengths[column++] = unsigned(to - from);
}

/// Splits one line. A field is a view into the line as long as its text is the same as in the line. After that, the
/// field is built in a text of its own.
class CSVSplitter::Line
{
public:
    Line(CSVSplitter &owner, const char *text, size32_t available)
        : owner(owner), text(text), end(text + available), at(text), fieldStart(text)
    {
    }

    End split()
    {
        while (at < end) {
            Found found = owner.find(at, end);
            if (openQuote)
                takeQuoted(found);
            else if (found.kind == quote && at == fieldStart && !wasQuoted)
                beginQuotes(found.length);
            else if (found.kind == separator)
                passSeparator(found.length);
            else if (found.kind == terminator)
                return finish(at + found.length, End::terminated);
            else
                takeText(found);
        }
        if (!openQuote)
            return finish(end, End::unterminated);
        // endField takes a quoted field up to `quotedEnd`, which no closing quote has set here.
        quotedEnd = end;
        return finish(end, End::openQuote);
    }

private:
    void beginField(const char *start)
    {
        fieldStart = at = start;
        own = nullptr;
        wasQuoted = false;
    }
    void beginQuotes(size32_t length)
    {
        // The order matters: beginField moves `at` and clears `wasQuoted`.
        openQuote = at;
        quoteLength = length;
        beginField(at + length);
        wasQuoted = true;
    }
    void passSeparator(size32_t length)
    {
        endField();
        beginField(at + length);
    }
    void endField()
    {
        if (own)
            owner.addColumn(own->data(), own->data() + own->size());
        else
            owner.addColumn(fieldStart, wasQuoted ? quotedEnd : at);
    }
    End finish(const char *lineEnd, End how)
    {
        endField();
        owner.lineLength = size32_t(lineEnd - text);
        return how;
    }

    bool isSameQuote(const char *place) const
    {
        // Compares with the quote that opened the field, so that with several kinds of quotes
        // another kind is only text.
        return size_t(end - place) >= quoteLength && memcmp(place, openQuote, quoteLength) == 0;
    }
    void takeQuoted(Found found)
    {
        if (found.kind != quote || found.length != quoteLength || !isSameQuote(at)) {
            // Between quotes, only an escape keeps its meaning. Everything else advances by one
            // byte, so that a quote inside a longer token is not jumped over.
            takeText(found.kind == escape ? found : Found{plain, 1});
        } else if (isSameQuote(at + quoteLength)) {
            // For "a""b", this copies a, adds one quote and passes both, and b is appended later,
            // which gives a"b.
            keepUpTo(at);
            own->append(at, quoteLength);
            at += 2 * quoteLength;
        } else {
            quotedEnd = at;
            openQuote = nullptr;
            at += quoteLength;
        }
    }
    void takeText(Found found)
    {
        // With "ab"cd, this copies ab, and cd is then appended to it. If the field already has its
        // own text, nothing is copied twice.
        if (wasQuoted && !openQuote)
            keepUpTo(quotedEnd); // text after the closing quote belongs to the field
        // The byte after an escape is taken as it is, even if it is a separator or a quote. An
        // escape with nothing after it is plain text.
        if (found.kind == escape && size_t(end - at) > found.length) {
            keepUpTo(at);
            at += found.length;
            own->push_back(*at++);
            return;
        }
        if (own)
            own->append(at, found.length);
        at += found.length;
    }
    void keepUpTo(const char *place)
    {
        if (own)
            return;
        if (owner.usedUnescaped == owner.unescaped.size())
            owner.unescaped.emplace_back();
        // A deque leaves its elements in place when it grows at the end, so the pointers that
        // `data` holds to earlier fields stay valid.
        own = &owner.unescaped[owner.usedUnescaped++];
        own->assign(fieldStart, place);
    }

    CSVSplitter &owner;
    const char *const text, *const end;
    const char *at, *fieldStart;
    const char *quotedEnd = nullptr; // the end of the text between the quotes
    const char *openQuote = nullptr;
    size32_t quoteLength = 0;
    bool wasQuoted = false;
    std::string *own = nullptr; // the text of the field if it differs from the line
};

CSVSplitter::End CSVSplitter::split(const char *text, size32_t available)
{
    reset();
    const End end = Line(*this, text, available).split();
    line = {text, lineLength};
    return end;
}

size32_t CSVSplitter::splitLine(size32_t available, const byte *line)
{
    split(reinterpret_cast<const char *>(line), available);
    return lineLength;
}

/// Some programs write this at the start of a file.
static constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";

/// Spreadsheets write UTF-16 as "Unicode text". Read as UTF-8, its numbers and line ends would seem valid.
static bool beginsAsUtf16(std::string_view text)
{
    return text.starts_with("\xFF\xFE") || text.starts_with("\xFE\xFF");
}

/// Some spreadsheets end lines in CR alone. The whole file would be one line then, which may pass for the headings.
void CSVSplitter::refuseOtherLineEnds(const char *text, size32_t available)
{
    auto kindOf = [this](char end) { return find(&end, &end + 1).kind; };
    // Goes on only if LF alone ends a line and CR alone has no meaning.
    if (kindOf('\n') != terminator || kindOf('\r') != plain)
        return;
    // The flag may stay set afterwards, because find then compares the tokens and still returns
    // plain.
    startsToken[byte('\r')] = true;
    tokens.push_back({"\r", terminator});
    // In "a,b\rc,d", the trial line has 4 of 7 bytes, so the file is refused. A single CR at the
    // very end is accepted.
    const bool isOther = split(text, available) == End::terminated && lineLength < available;
    tokens.pop_back();
    if (isOther)
        throwError(MSGAUD_user, errorBadText, "The lines of the file end in CR. Save it with lines that end in LF");
    // The trial has replaced the columns and the length, so the text is split again with the
    // proper tokens.
    split(text, available);
}

size32_t CSVSplitter::splitLine(ISerialInputStream *in, size32_t maxRowSize)
{
    // If a terminator is at the end of the visible text, it may be the beginning of a longer terminator.
    uint64_t most = uint64_t(maxRowSize) + longestToken;
    checkStep();
    // Asks for 4096 bytes, then 16384 and so on up to `most`. Each round splits the line from its
    // beginning, as peek may have moved the text.
    for (uint64_t wanted = 4096;; wanted *= 4, checkRun()) {
        auto asked = size32_t(std::min<uint64_t>({wanted, most, UINT32_MAX}));
        size32_t got = 0;
        auto text = static_cast<const char *>(in->peek(asked, got));
        const bool hasMark = std::string_view(text, got).starts_with(byteOrderMark) && !in->tell();
        if (beginsAsUtf16({text, got}) && !in->tell())
            throwError(MSGAUD_user, errorBadText, "The file is in UTF-16. Save it in UTF-8");
        // The mark is kept out of the split, or it would become part of the first field and hide a
        // quote there. It is added to lineLength below, so that the caller skips it, too.
        const size32_t before = hasMark ? byteOrderMark.size() : 0;
        if (got == before) {
            reset();
            return 0;
        }
        auto seen = size32_t(std::min<uint64_t>(got, most));
        End end = split(text + before, seen - before);
        // Only the first line is examined, and only when no larger piece would show a terminator.
        if (end == End::unterminated && !in->tell() && (got < asked || seen == most))
            refuseOtherLineEnds(text + before, seen - before);
        lineLength += before;
        isUnterminated = end == End::unterminated;
        if (end == End::openQuote && got < asked) // otherwise the whole rest of the file would be one field
            throwError(MSGAUD_user, errorBadText, "A field begins with a quote that is never closed");
        // Fewer bytes than asked for mean the end of the stream. Otherwise, a whole token has to
        // fit behind the line: with "\r" and "\r\n", the line "ab\r" needs 5 visible bytes.
        bool isWhole = got < asked || (end == End::terminated && lineLength + longestToken <= seen);
        if (isWhole && lineLength <= maxRowSize)
            return lineLength;
        if (isWhole || seen == most)
            throwErrorf(0, "File contained a line of length greater than %u bytes.", maxRowSize);
    }
}

std::vector<std::string> CSVSplitter::getColumns(std::string_view text, char otherSeparator) const
{
    // Works on a copy, so that the columns of the last split line stay as they are.
    CSVSplitter all(*this);
    if (otherSeparator) {
        std::erase_if(all.tokens, [](const Token &token) { return token.kind == separator; });
        all.tokens.push_back({std::string(1, otherSeparator), separator});
        all.startsToken[byte(otherSeparator)] = true;
    }
    // The first pass only counts the columns. The second one fills the arrays, which then have
    // room for all of them.
    all.split(text.data(), size32_t(text.size()));
    all.lengths.resize(all.allColumns);
    all.data.resize(all.allColumns);
    all.split(text.data(), size32_t(text.size()));
    std::vector<std::string> columns;
    for (unsigned i = 0; i < all.allColumns; ++i)
        columns.emplace_back(all.data[i], all.lengths[i]);
    return columns;
}

// ---- Writing ---------------------------------------------------------------------------------------------------

void CSVOutputStream::init(ICsvParameters *parameters, bool)
{
    // Writing uses the first entry of each list. A missing one becomes an empty text.
    auto first = [](const char *text) { return std::string(text ? text : ""); };
    quote = first(parameters->quoteAt(0));
    separator = first(parameters->separatorAt(0));
    terminator = first(parameters->terminatorAt(0));
    escape = first(parameters->escapeAt(0));
}

void CSVOutputStream::beginLine()
{
    clear();
    separatorDue = false;
}

void CSVOutputStream::writeHeaderLn(size32_t length, const char *text)
{
    append(length, text);
    // The heading may already bring its line end, which is then not doubled.
    if (!std::string_view(text, length).ends_with(terminator))
        append(terminator.size(), terminator.data());
}

void CSVOutputStream::endLine() { append(terminator.size(), terminator.data()); }

StringBuffer &CSVOutputStream::nextField()
{
    // Returns the old value, so the first field after beginLine gets no separator.
    if (std::exchange(separatorDue, true))
        append(separator.size(), separator.data());
    return *this;
}

bool CSVOutputStream::needsQuotes(std::string_view text) const
{
    if (quote.empty() || text.empty())
        return false;
    // An empty token would be found in any text, so it has to be left out.
    auto holds = [&](const std::string &token) { return !token.empty() && text.find(token) != std::string_view::npos; };
    return text.front() == ' ' || text.back() == ' ' || holds(separator) || holds(quote) || holds(terminator) ||
           text.find_first_of("\r\n") != std::string_view::npos;
}

void CSVOutputStream::writeText(unsigned len, const char *utf8)
{
    std::string_view text(utf8, len);
    nextField();
    if (!needsQuotes(text)) {
        append(len, utf8);
        return;
    }
    const std::string &before = escape.empty() ? quote : escape;
    append(quote.size(), quote.data());
    for (size_t from = 0;;) {
        size_t found = text.find(quote, from);
        // After the last quote, `found` is npos, and the minimum then gives the rest of the text.
        append(std::min(found, text.size()) - from, text.data() + from);
        if (found == std::string_view::npos)
            break;
        append(before.size(), before.data()).append(quote.size(), quote.data());
        from = found + quote.size();
    }
    append(quote.size(), quote.data());
}

void CSVOutputStream::writeInt(int64_t value) { nextField().append((long long)value); }
void CSVOutputStream::writeUInt(uint64_t value) { nextField().append((unsigned long long)value); }
void CSVOutputStream::writeReal(double value) { nextField().append(value); }
void CSVOutputStream::writeBool(bool value) { nextField().append(value); }

// Written as hexadecimal digits, without asking needsQuotes.
void CSVOutputStream::writeData(unsigned len, const void *bytes) { nextField().appendHex(len, bytes, true); }
