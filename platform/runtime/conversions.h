#pragma once

// Hashes and conversions for query code. Texts are UTF-8. Free outputs of the types `char *&` and `UChar *&` with
// rtlFree.

#include "platform/core/types.h"
#include "platform/runtime/basics.h"

class MemoryBuffer;
class StringBuffer;

hash64_t rtlHash64Data(size32_t len, const void *data, hash64_t seed); // the same on every node and in every release
hash64_t rtlHash64VStr(const char *text, hash64_t seed);               // without the zero byte; null is hashed as ""

// Reads leading blanks, a sign and digits, and stops at anything else. Numbers that are too large or too small become
// the nearest int64_t.
int64_t rtlStrToInt8(size32_t len, const char *);

// Writes a `string` as valid UTF-8. Bytes that are not valid UTF-8 are read as Windows-1252.
StringBuffer &rtlToUtf8(StringBuffer &out, size32_t len, const char *);
bool rtlIsUtf8(size32_t len, const char *);
// Returns the size of the longest start of a UTF-8 text that fits into `room` bytes and ends between two characters.
size32_t rtlCutUtf8(size32_t len, const char *utf8, size32_t room);
void rtlUtf8ToStrX(unsigned &outLen, char *&out, size32_t len, const char *utf8);
// Padded with blanks, or cut between two characters.
void rtlUtf8ToStr(size32_t tlen, char *target, size32_t len, const char *utf8);
void rtlStrToStr(size32_t tlen, char *target, size32_t len, const char *); // the same for single bytes
char *rtlUtf8ToVStr(size32_t len, const char *utf8);

unsigned rtlUnicodeStrlen(const UChar *);
void rtlUtf8ToUnicodeX(unsigned &units, UChar *&out, size32_t len,
                       const char *utf8); // ends with a zero unit, which is not counted
void rtlUnicodeToUtf8X(unsigned &outLen, char *&out, unsigned units, const UChar *); // invalid surrogates become U+FFFD

void serializeFixedData(size32_t len, const void *, MemoryBuffer &out); // exactly `len` bytes

// Write packed decimals of `len` bytes with `precision` digits after the point. Without a name, only the text is
// written.
StringBuffer &outputXmlDecimal(const void *, unsigned len, unsigned precision, const char *name, StringBuffer &out);
StringBuffer &outputXmlUDecimal(const void *, unsigned len, unsigned precision, const char *name, StringBuffer &out);
// Returns false, and sets the target to zero, if the text is not a number or is out of range.
bool rtlTextToDecimal(void *target, unsigned len, unsigned precision, bool isSigned, size32_t textLen, const char *);

// Extracts the text of <Event><tag>..</tag></Event>. The whole text is returned if `tag` is null or the text has no
// markup. If the tag is missing, the result is empty.
void rtlExtractTag(unsigned &outLen, char *&out, const char *text, const char *tag, const char *rootTag);
// `rootTag` is "Error"; the default tag is "text".
void rtlExceptionExtract(unsigned &outLen, char *&out, const char *text, const char *tag);
