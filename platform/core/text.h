#pragma once

#include "platform/core/error.h"
#include "platform/core/types.h"

#include <concepts>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string_view>

class StringArray;

/// A growing text that always ends with a zero byte. It may contain zero bytes, too. UTF-8 is stored unchanged.
///
/// Short texts are stored in the object itself, longer ones in a block of the heap.
class StringBuffer
{
public:
    StringBuffer() { local[0] = 0; }
    explicit StringBuffer(const char *text) : StringBuffer() { append(text); }
    StringBuffer(size_t length, const char *text) : StringBuffer() { append(length, text); }
    StringBuffer(const StringBuffer &other) : StringBuffer() { append(other); }
    StringBuffer(StringBuffer &&other) noexcept : StringBuffer() { steal(other); }
    StringBuffer &operator=(const StringBuffer &other);
    StringBuffer &operator=(StringBuffer &&other) noexcept;
    ~StringBuffer()
    {
        if (chars != local)
            free(chars);
    }

    /// Appends nothing if the text is null.
    StringBuffer &append(const char *text) { return text ? append(strlen(text), text) : *this; }
    StringBuffer &append(size_t length, const char *text)
    {
        if (length > size_t(room - used))
            return appendGrowing(length, text);
        if (length) {
            memmove(chars + used, text, length);
            used += unsigned(length);
            chars[used] = 0;
        }
        return *this;
    }
    StringBuffer &append(const StringBuffer &other) { return append(other.used, other.chars); }
    StringBuffer &append(char c)
    {
        if (used == room)
            grow(1);
        chars[used++] = c;
        chars[used] = 0;
        return *this;
    }
    StringBuffer &append(int value) { return append(static_cast<long long>(value)); }
    StringBuffer &append(unsigned value) { return append(static_cast<unsigned long long>(value)); }
    StringBuffer &append(long value) { return append(static_cast<long long>(value)); }
    StringBuffer &append(unsigned long value) { return append(static_cast<unsigned long long>(value)); }
    StringBuffer &append(long long value);
    StringBuffer &append(unsigned long long value);
    /// Appends the shortest text that is read back as the same number.
    StringBuffer &append(double value);
    /// Appends "true" or "false". It is a template, so that pointers are not converted to bool.
    template <std::same_as<bool> B> StringBuffer &append(B value)
    {
        return value ? append(4, "true") : append(5, "false");
    }
    /// The arguments must not be part of this buffer.
    StringBuffer &appendFormat(const char *format, ...) __attribute__((format(printf, 2, 3)));
    StringBuffer &appendFormatV(const char *format, va_list arguments) __attribute__((format(printf, 2, 0)));
    /// Appends two lower-case digits for each byte.
    StringBuffer &appendHex(size_t length, const void *bytes, bool upperCase = false);
    StringBuffer &insert(unsigned position, const char *text);

    /// Never returns null.
    const char *text() const { return chars; }
    unsigned length() const { return used; }
    bool isEmpty() const { return used == 0; }
    char operator[](unsigned position) const { return chars[position]; }
    void ensureCapacity(size_t more)
    {
        if (more > size_t(room - used))
            grow(more);
    }
    /// Shortens the text to an earlier length.
    void setLength(unsigned length)
    {
        REQUIRE(length <= used);
        used = length;
        chars[used] = 0;
    }
    void clear() { setLength(0); }
    /// Changes only ASCII letters.
    void toLowerCase();
    /// Returns the text as a malloc block that the caller has to free. The buffer is empty afterwards.
    [[nodiscard]] char *detach();

private:
    static constexpr unsigned localRoom = 47;

    void grow(size_t more);
    StringBuffer &appendGrowing(size_t length, const char *text);
    void steal(StringBuffer &other) noexcept;

    char *chars = local; // has `room` + 1 bytes
    unsigned used = 0;
    unsigned room = localRoom;
    char local[localRoom + 1];
};

/// Owns a text that can only be replaced as a whole. Null and "" are different.
class StringAttr
{
public:
    StringAttr() = default;
    StringAttr(const char *text) { set(text); }
    StringAttr(const StringAttr &other) { set(other.size, other.get()); }
    StringAttr(StringAttr &&other) noexcept : chars(std::move(other.chars)), size(std::exchange(other.size, 0)) {}
    StringAttr &operator=(const StringAttr &other)
    {
        set(other.size, other.get());
        return *this;
    }
    StringAttr &operator=(StringAttr &&other) noexcept
    {
        chars = std::move(other.chars);
        size = std::exchange(other.size, 0);
        return *this;
    }

    void set(const char *text) { set(text ? strlen(text) : 0, text); }
    void set(size_t length, const char *text);
    const char *get() const { return chars.get(); }
    unsigned length() const { return size; }
    /// Returns true for null and for "".
    bool isEmpty() const { return size == 0; }
    void clear() { set(nullptr); }

private:
    std::unique_ptr<char[]> chars;
    unsigned size = 0;
};

// These functions ignore the case of ASCII letters. Null counts as "".
bool equalNoCase(const char *left, const char *right);
bool beginsWithNoCase(const char *text, const char *prefix);
/// Does not ignore the case.
bool endsWith(const char *text, const char *tail);

/// Returns the text without the blanks and line ends around it.
std::string_view trimBlanks(std::string_view text);

/// Returns the number of bytes for a text such as "64", "1.5G" or "200KiB", where each unit is 1024 times the one
/// before. Returns 0 for null or a blank text, and throws errorBadText for any other text.
uint64_t parseSize(const char *text);
/// Removes the next item from the list and returns it trimmed. Empty items are skipped, so an empty result means the
/// end.
std::string_view takeItem(std::string_view &list, char separator);
/// Adds the trimmed items, without the empty ones.
void splitList(const char *text, char separator, StringArray &out, bool dropDuplicates = false);
/// Splits a path and appends each part to its output, if that is not null. `drive` gets the "//host" of a remote path,
/// so that paths of two hosts differ. `directory` keeps its last separator. The extension begins with the last ".", and
/// stays in the name if `extension` is null.
void splitFilename(const char *path, StringBuffer *drive, StringBuffer *directory, StringBuffer *name,
                   StringBuffer *extension);
/// Appends a separator of the kind that the path uses, unless the path ends with one.
void addPathSeparator(StringBuffer &path);
/// Matches the whole text. The pattern may contain * and ?.
bool WildMatch(const char *text, const char *pattern, bool ignoreCase = false);
bool containsWildcard(const char *text);

/// Makes a text safe for element text and for both kinds of quotes. Characters that XML cannot contain become U+FFFD.
StringBuffer &encodeXML(size_t length, const char *text, StringBuffer &out);
StringBuffer &encodeXML(const char *text, StringBuffer &out);
/// Keeps unknown and broken entities unchanged.
StringBuffer &decodeXML(size_t length, const char *text, StringBuffer &out);
/// Does not add the quotes around the text.
StringBuffer &encodeJSON(size_t length, const char *text, StringBuffer &out);
/// Returns how many bytes at the start of the text a JSON string can contain unchanged. These are printable ASCII
/// characters and complete characters beyond ASCII.
size_t plainJSONLength(size_t length, const char *text);
/// Keeps a broken %xx unchanged.
StringBuffer &decodeURL(std::string_view text, StringBuffer &out, bool plusIsBlank);
StringBuffer &appendXMLOpenTag(StringBuffer &out, const char *name);
/// Appends `"name": `, and a comma before it unless it is the first one of its object.
StringBuffer &appendJSONName(StringBuffer &out, const char *name);
/// If `node` has the form "prefix(x)", appends the "x". Returns false if the prefix is different or a bracket is
/// missing.
bool checkParseUrlPathNodeValue(const char *node, const char *prefix, StringBuffer &value);
