#pragma once

#include "platform/core/error.h"
#include "platform/core/types.h"

#include <concepts>
#include <cstdarg>
#include <cstring>
#include <string_view>

class StringArray;

/// Growable text, always zero-terminated; may hold zero bytes. UTF-8 is kept as it is.
///
/// Short texts live inside the object; longer ones in a malloc block.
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
            freeBlock();
    }

    /// Null appends nothing.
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
    /// The shortest text that reads back equal.
    StringBuffer &append(double value);
    /// "true" or "false". A template, so that no pointer converts to it.
    template <std::same_as<bool> B> StringBuffer &append(B value)
    {
        return value ? append(4, "true") : append(5, "false");
    }
    /// No argument may lie in this buffer.
    StringBuffer &appendFormat(const char *format, ...) __attribute__((format(printf, 2, 3)));
    StringBuffer &appendFormatV(const char *format, va_list arguments) __attribute__((format(printf, 2, 0)));
    /// Two lower-case digits a byte.
    StringBuffer &appendHex(size_t length, const void *bytes);
    StringBuffer &insert(unsigned position, const char *text);

    /// Never null.
    const char *text() const { return chars; }
    unsigned length() const { return used; }
    bool isEmpty() const { return used == 0; }
    char operator[](unsigned position) const { return chars[position]; }
    void ensureCapacity(size_t more)
    {
        if (more > size_t(room - used))
            grow(more);
    }
    /// Cuts back to a length remembered earlier.
    void setLength(unsigned length)
    {
        REQUIRE(length <= used);
        used = length;
        chars[used] = 0;
    }
    void clear() { setLength(0); }
    /// ASCII letters alone.
    void toLowerCase();
    /// The text as a malloc block that the caller frees; the buffer is empty afterwards.
    [[nodiscard]] char *detach();

private:
    static constexpr unsigned localRoom = 47;

    void grow(size_t more);
    StringBuffer &appendGrowing(size_t length, const char *text);
    void steal(StringBuffer &other) noexcept;
    void freeBlock() noexcept;

    char *chars = local; // `room` + 1 bytes
    unsigned used = 0;
    unsigned room = localRoom;
    char local[localRoom + 1];
};

/// An owned text that is set as a whole. Null and "" differ. A short one lives inside the object, and moves with it.
class StringAttr
{
public:
    StringAttr() = default;
    StringAttr(const char *text) { set(text); }
    StringAttr(const StringAttr &other) { set(other.size, other.chars); }
    StringAttr(StringAttr &&other) noexcept { steal(other); }
    StringAttr &operator=(const StringAttr &other)
    {
        set(other.size, other.chars);
        return *this;
    }
    StringAttr &operator=(StringAttr &&other) noexcept
    {
        if (this != &other) {
            freeBlock();
            steal(other);
        }
        return *this;
    }
    ~StringAttr() { freeBlock(); }

    void set(const char *text) { set(text ? strlen(text) : 0, text); }
    void set(size_t length, const char *text);
    const char *get() const { return chars; }
    unsigned length() const { return size; }
    /// Null or "".
    bool isEmpty() const { return size == 0; }
    void clear() { set(nullptr); }

private:
    void freeBlock()
    {
        if (chars != local)
            delete[] chars;
    }
    void steal(StringAttr &other) noexcept
    {
        chars = other.chars == other.local ? local : other.chars;
        memcpy(local, other.local, sizeof(local));
        size = std::exchange(other.size, 0);
        other.chars = nullptr;
    }

    char *chars = nullptr;
    unsigned size = 0;
    char local[20] = "";
};

// Comparing without regard to the case of ASCII letters; null counts as "".
bool equalNoCase(const char *left, const char *right);
bool beginsWithNoCase(const char *text, const char *prefix);
/// With regard to case.
bool endsWith(const char *text, const char *tail);

/// "64", "1.5G", "200KiB" in bytes, each step 1024. Null or blank is 0; anything else raises errorBadText.
uint64_t parseSize(const char *text);
/// Cuts the next item from a list and returns it trimmed. Empty ones are passed over; then it is the end.
std::string_view takeItem(std::string_view &list, char separator);
/// Adds the trimmed items, without the empty ones.
void splitList(const char *text, char separator, StringArray &out, bool dropDuplicates = false);
/// Appends to each output that is not null. Drive is the "//host" of a remote path, so that paths of two hosts differ;
/// directory keeps its last separator; the extension starts at the last "." and stays in the name when not asked for.
void splitFilename(const char *path, StringBuffer *drive, StringBuffer *directory, StringBuffer *name,
                   StringBuffer *extension);
/// Adds a separator of the kind that the path uses, unless it ends in one.
void addPathSeparator(StringBuffer &path);
/// * and ? over the whole text.
bool WildMatch(const char *text, const char *pattern, bool ignoreCase = false);
bool containsWildcard(const char *text);

/// Safe in element text and in both kinds of quotes. What XML cannot hold becomes U+FFFD.
StringBuffer &encodeXML(size_t length, const char *text, StringBuffer &out);
StringBuffer &encodeXML(const char *text, StringBuffer &out);
/// An unknown or broken entity stays as it is.
StringBuffer &decodeXML(size_t length, const char *text, StringBuffer &out);
/// Without the quotes around it.
StringBuffer &encodeJSON(size_t length, const char *text, StringBuffer &out);
/// How many bytes at its start JSON strings hold as they are: printable ASCII, and whole characters beyond it.
size_t plainJSONLength(size_t length, const char *text);
/// A broken %xx stays as it is.
StringBuffer &decodeURL(std::string_view text, StringBuffer &out, bool plusIsBlank);
StringBuffer &appendXMLOpenTag(StringBuffer &out, const char *name);
/// `"name": `, after a comma unless it is the first of its object.
StringBuffer &appendJSONName(StringBuffer &out, const char *name);
/// Appends the "x" of a node "prefix(x)". False for another prefix or a missing bracket.
bool checkParseUrlPathNodeValue(const char *node, const char *prefix, StringBuffer &value);
