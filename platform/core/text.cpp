/*
 * Implements a growing text, an owned text, and helpers that compare, trim, split and match texts.
 * A buffer starts in its local array and moves to the heap once that is full, so code that frees
 * or hands over `chars` first compares it with `local`. Appending writes into the free space
 * behind the text and calls grow() when that is too small. The splitting and matching helpers work
 * on string views, for which view() turns null into an empty text.
 */
#include "platform/core/text.h"

#include "platform/core/containers.h"
#include "platform/core/longblock.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <string_view>

void StringBuffer::grow(size_t more)
{
    constexpr uint64_t most = 0xFFFFFFFE; // leaves room for the zero byte within 4 GiB
    // The first test keeps the sum from wrapping around if `more` is close to the largest size_t.
    if (more > most || used + more > most)
        throwOutOfMemory(more);
    // Doubling keeps the number of moves small when a text grows in little steps. With 40 bytes
    // used, a room of 47 and 10 more, this is max(50, 94) = 94, and the block gets 95 bytes.
    const uint64_t wider = std::min(std::max<uint64_t>(used + more, uint64_t(room) * 2), most);
    // The local array is not a heap block, so null is passed for it and its text is copied below,
    // with the zero byte.
    void *block = reallocBlock(chars == local ? nullptr : chars, used + 1, wider + 1);
    if (!block)
        throwOutOfMemory(wider + 1);
    if (chars == local)
        memcpy(block, local, used + 1);
    chars = static_cast<char *>(block);
    room = unsigned(wider);
}

StringBuffer &StringBuffer::appendGrowing(size_t length, const char *text)
{
    // The text may be part of this buffer, which is about to move.
    uintptr_t offset = uintptr_t(text) - uintptr_t(chars);
    // If the text lies below the buffer, the unsigned difference wraps to a huge number, so one
    // comparison checks both ends.
    bool own = offset <= used;
    grow(length);
    return append(length, own ? chars + offset : text);
}

// Expects that this buffer still uses its local array, because a block held here would be lost.
// The other buffer is left empty and usable.
void StringBuffer::steal(StringBuffer &other) noexcept
{
    used = other.used;
    if (other.chars == other.local) {
        // A short text has to be copied, because other.chars points into the other object.
        memcpy(local, other.local, used + 1);
    } else {
        chars = std::exchange(other.chars, other.local);
        room = std::exchange(other.room, localRoom);
    }
    other.used = 0;
    other.local[0] = 0;
}

StringBuffer &StringBuffer::operator=(const StringBuffer &other)
{
    // Without this test, a self-assignment would clear the text before copying it.
    if (this != &other) {
        clear();
        append(other);
    }
    return *this;
}

StringBuffer &StringBuffer::operator=(StringBuffer &&other) noexcept
{
    if (this != &other) {
        if (chars != local)
            free(chars);
        chars = local;
        room = localRoom;
        steal(other);
    }
    return *this;
}

StringBuffer &StringBuffer::append(long long value)
{
    if (value >= 0)
        return append(static_cast<unsigned long long>(value));
    // Negating as unsigned also works for the smallest value: -9223372036854775808 has no positive
    // counterpart in long long.
    return append('-').append(0 - static_cast<unsigned long long>(value));
}

StringBuffer &StringBuffer::append(unsigned long long value)
{
    // The largest value, 18446744073709551615, has 20 digits, so to_chars() cannot run out of
    // room. It writes no zero byte, which is why one is added after it.
    constexpr size_t mostDigits = 20;
    ensureCapacity(mostDigits);
    char *end = std::to_chars(chars + used, chars + used + mostDigits, value).ptr;
    *end = 0;
    used = unsigned(end - chars);
    return *this;
}

StringBuffer &StringBuffer::append(double value)
{
    char digits[40];
    return append(size_t(std::to_chars(digits, std::end(digits), value).ptr - digits), digits);
}

StringBuffer &StringBuffer::appendFormat(const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    appendFormatV(format, arguments);
    va_end(arguments);
    return *this;
}

StringBuffer &StringBuffer::appendFormatV(const char *format, va_list arguments)
{
    va_list again;
    // The first vsnprintf() uses up the arguments, so a second attempt needs its own copy.
    va_copy(again, arguments);
    int length = vsnprintf(chars + used, size_t(room - used) + 1, format, arguments);
    // vsnprintf() returns the full length even if it had to cut the text. The signed comparison
    // lets a negative result pass on to the error below.
    if (length > int64_t(room - used)) {
        grow(size_t(length));
        vsnprintf(chars + used, size_t(length) + 1, format, again);
    }
    va_end(again);
    if (length < 0) {
        // The failed call may have overwritten the zero byte that ends the old text.
        chars[used] = 0;
        throwUnexpected("text that cannot be formatted");
    }
    used += unsigned(length);
    return *this;
}

StringBuffer &StringBuffer::appendHex(size_t length, const void *bytes, bool upperCase)
{
    const char *const digits = upperCase ? "0123456789ABCDEF" : "0123456789abcdef";
    if (length * 2 > size_t(room - used))
        grow(length * 2);
    const uint8_t *from = static_cast<const uint8_t *>(bytes);
    for (size_t i = 0; i < length; ++i) {
        chars[used++] = digits[from[i] >> 4];
        chars[used++] = digits[from[i] & 15];
    }
    chars[used] = 0;
    return *this;
}

// Appends the text and then rotates it into place. Inserting "bc" at 1 into "ad" gives "adbc"
// first, and then "abcd".
StringBuffer &StringBuffer::insert(unsigned position, const char *text)
{
    REQUIRE(position <= used);
    unsigned before = used;
    append(text);
    std::rotate(chars + position, chars + before, chars + used);
    return *this;
}

static char toLower(char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; }

void StringBuffer::toLowerCase() { std::transform(chars, chars + used, chars, toLower); }

char *StringBuffer::detach()
{
    // The caller must get a heap block, so a short text is moved out of the object first.
    if (chars == local)
        grow(localRoom);
    char *block = std::exchange(chars, local);
    room = localRoom;
    used = 0;
    local[0] = 0;
    return block;
}

void StringAttr::set(size_t length, const char *text)
{
    std::unique_ptr<char[]> next;
    if (text) {
        // The size is kept in 32 bits.
        if (length >= 0xFFFFFFFF)
            throwOutOfMemory(length);
        next.reset(new char[length + 1]);
        memcpy(next.get(), text, length);
        next[length] = 0;
    }
    chars = std::move(next); // this comes last, because the text may be part of the old one
    size = text ? unsigned(length) : 0;
}

static std::string_view view(const char *text) { return text ? std::string_view(text) : std::string_view(); }

bool equalNoCase(const char *left, const char *right)
{
    // The loop goes on only while both characters agree, so a zero byte on the left means that
    // both texts end here.
    for (left = left ? left : "", right = right ? right : ""; *left == *right || toLower(*left) == toLower(*right);
         ++left, ++right)
        if (!*left)
            return true;
    return false;
}

bool beginsWithNoCase(const char *text, const char *prefix)
{
    // If the text is shorter than the prefix, its zero byte differs from the prefix and ends the
    // loop.
    for (text = text ? text : "", prefix = prefix ? prefix : ""; *prefix; ++text, ++prefix)
        if (toLower(*text) != toLower(*prefix))
            return false;
    return true;
}

bool endsWith(const char *text, const char *tail) { return view(text).ends_with(view(tail)); }

std::string_view trimBlanks(std::string_view text)
{
    const auto isBlank = [](char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; };
    while (!text.empty() && isBlank(text.front()))
        text.remove_prefix(1);
    while (!text.empty() && isBlank(text.back()))
        text.remove_suffix(1);
    return text;
}

[[noreturn]] static void raiseBadSize(const char *text) { throwErrorf(errorBadText, "Not a valid size: %s", text); }

// Reads digits, an optional fraction and an optional unit. For "1.5G", whole is 1, fraction 5,
// fractionUnit 10 and shift 30, which gives 1073741824 + 536870912 = 1610612736. Blanks between
// number and unit are refused.
uint64_t parseSize(const char *text)
{
    std::string_view rest = trimBlanks(view(text));
    if (rest.empty())
        return 0;
    auto isDigit = [&] { return !rest.empty() && rest[0] >= '0' && rest[0] <= '9'; };
    auto next = [&] {
        char c = rest[0];
        rest.remove_prefix(1);
        return c;
    };

    if (!isDigit())
        raiseBadSize(text);
    using Wide = unsigned __int128;
    // Keeping `whole` below 2^64 lets the later shift by up to 50 bits fit into 128 bits.
    constexpr Wide limit = Wide(1) << 64;
    Wide whole = 0;
    while (isDigit()) {
        whole = whole * 10 + unsigned(next() - '0');
        if (whole >= limit)
            raiseBadSize(text);
    }
    Wide fraction = 0;
    Wide fractionUnit = 1;
    if (!rest.empty() && rest[0] == '.') {
        next();
        if (!isDigit())
            raiseBadSize(text);
        while (isDigit()) {
            unsigned digit = unsigned(next() - '0');
            // Digits after the 18th are read but ignored, so that the shifted fraction fits into
            // 128 bits, too.
            if (fractionUnit < 1'000'000'000'000'000'000) {
                fraction = fraction * 10 + digit;
                fractionUnit *= 10;
            }
        }
    }
    unsigned shift = 0;
    if (!rest.empty()) {
        size_t step = std::string_view("kmgtp").find(toLower(rest[0]));
        if (step != std::string_view::npos) {
            next();
            shift = unsigned(step + 1) * 10;
            if (!rest.empty() && toLower(rest[0]) == 'i')
                next();
        }
        if (!rest.empty() && toLower(rest[0]) == 'b')
            next();
    }
    // Shifting before dividing keeps the fraction of a unit. What is left below one byte is
    // dropped, so "1.5" gives 1.
    Wide size = (whole << shift) + (fraction << shift) / fractionUnit;
    if (!rest.empty() || size >= limit)
        raiseBadSize(text);
    return uint64_t(size);
}

std::string_view takeItem(std::string_view &list, char separator)
{
    std::string_view item;
    while (item.empty() && !list.empty()) {
        // The last item has no separator after it, so find() returns npos and the end of the list
        // is used. The result points into the caller's text.
        const size_t end = std::min(list.find(separator), list.length());
        item = trimBlanks(list.substr(0, end));
        list.remove_prefix(std::min(end + 1, list.length()));
    }
    return item;
}

void splitList(const char *text, char separator, StringArray &out, bool dropDuplicates)
{
    std::string_view rest = view(text);
    for (std::string_view item = takeItem(rest, separator); !item.empty(); item = takeItem(rest, separator)) {
        // An item is a part of a longer text without a zero byte of its own, so it is copied.
        StringBuffer copy(item.length(), item.data());
        if (dropDuplicates)
            out.appendUnique(copy.text());
        else
            out.append(copy.text());
    }
}

void splitFilename(const char *path, StringBuffer *drive, StringBuffer *directory, StringBuffer *name,
                   StringBuffer *extension)
{
    auto give = [](StringBuffer *out, std::string_view part) {
        if (out)
            out->append(part.length(), part.data());
    };
    std::string_view rest = view(path);
    // "//host/dir/a.txt" gives "//host", "/dir/", "a" and ".txt". A third slash, as in "///dir",
    // means that there is no host.
    if (rest.starts_with("//") && rest.length() > 2 && rest[2] != '/') {
        size_t hostEnd = std::min(rest.find('/', 2), rest.length());
        give(drive, rest.substr(0, hostEnd));
        rest.remove_prefix(hostEnd);
    }
    size_t nameStart = rest.rfind('/') + 1; // if there is no separator, npos + 1 is 0
    give(directory, rest.substr(0, nameStart));
    rest.remove_prefix(nameStart);
    size_t dot = rest.rfind('.');
    // A name such as ".profile" has no extension, because its only dot comes first.
    if (!extension || dot == rest.npos || dot == 0)
        dot = rest.length();
    give(name, rest.substr(0, dot));
    give(extension, rest.substr(dot));
}

void addPathSeparator(StringBuffer &path)
{
    std::string_view now(path.text(), path.length());
    if (now.ends_with('/') || now.ends_with('\\'))
        return;
    size_t used = now.find_first_of("/\\");
    // The first separator in the path decides. Without one, a colon in second place, as in "C:",
    // selects the backslash, and an empty path becomes "/".
    if (used != now.npos)
        path.append(now[used]);
    else
        path.append(now.length() > 1 && now[1] == ':' ? '\\' : '/');
}

bool WildMatch(const char *text, const char *pattern, bool ignoreCase)
{
    std::string_view t = view(text);
    std::string_view p = view(pattern);
    auto same = [&](char a, char b) { return a == b || (ignoreCase && toLower(a) == toLower(b)); };
    // Only the last * that was reached can need another try, because it can take everything that an earlier one could
    // take.
    size_t at = 0;
    size_t in = 0;
    size_t star = p.npos;
    size_t retry = 0;
    while (at < t.length()) {
        if (in < p.length() && p[in] == '*') {
            // The * takes nothing at first. Each later mismatch returns here and lets it take one
            // more character. For "abcbd" and "a*bd" it takes nothing, then "b", then "bc", which
            // matches.
            star = in++;
            retry = at;
        } else if (in < p.length() && (p[in] == '?' || same(p[in], t[at]))) {
            ++in;
            ++at;
        } else if (star != p.npos) {
            in = star + 1;
            at = ++retry;
        } else {
            return false;
        }
    }
    // The text is used up, so only * may be left in the pattern.
    return p.find_first_not_of('*', in) == p.npos;
}

bool containsWildcard(const char *text) { return view(text).find_first_of("*?") != std::string_view::npos; }
