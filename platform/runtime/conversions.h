#pragma once

// Hashes and conversions for query code. Texts are UTF-8; outputs `char *&`, `UChar *&` are malloc blocks (rtlFree).

#include "platform/core/types.h"
#include "platform/runtime/basics.h"

class MemoryBuffer;
class StringBuffer;

hash64_t rtlHash64Data(size32_t len, const void *data, hash64_t seed); // the same on every node, for ever
hash64_t rtlHash64VStr(const char *text, hash64_t seed);               // without its zero byte; null as ""

// Leading blanks, a sign, digits; stops at anything else; saturates.
int64_t rtlStrToInt8(size32_t len, const char *);

// A `string` as valid UTF-8: bytes that are not are taken as ISO-8859-1.
StringBuffer &rtlToUtf8(StringBuffer &out, size32_t len, const char *);
bool rtlIsUtf8(size32_t len, const char *);
// The longest beginning of a UTF-8 text that fits into `room` bytes without cutting a character.
size32_t rtlCutUtf8(size32_t len, const char *utf8, size32_t room);
void rtlUtf8ToStrX(unsigned &outLen, char *&out, size32_t len, const char *utf8);
void rtlUtf8ToStr(size32_t tlen, char *target, size32_t len, const char *utf8); // padded with blanks, cut between
                                                                                // characters
void rtlStrToStr(size32_t tlen, char *target, size32_t len, const char *);      // the same byte by byte
char *rtlUtf8ToVStr(size32_t len, const char *utf8);

unsigned rtlUnicodeStrlen(const UChar *);
void rtlUtf8ToUnicodeX(unsigned &units, UChar *&out, size32_t len,
                       const char *utf8);                                            // ends in a zero unit, not counted
void rtlUnicodeToUtf8X(unsigned &outLen, char *&out, unsigned units, const UChar *); // broken pairs give U+FFFD

void serializeFixedData(size32_t len, const void *, MemoryBuffer &out); // exactly len bytes

// Packed decimals of `len` bytes with `precision` digits after the point. Without a name: the text alone.
StringBuffer &outputXmlDecimal(const void *, unsigned len, unsigned precision, const char *name, StringBuffer &out);
StringBuffer &outputXmlUDecimal(const void *, unsigned len, unsigned precision, const char *name, StringBuffer &out);
// False: no number, or out of range; the target is zero then.
bool rtlTextToDecimal(void *target, unsigned len, unsigned precision, bool isSigned, size32_t textLen, const char *);

// The text of <Event><tag>..</tag></Event>. A null tag or a text without markup: the whole; absent: empty.
void rtlExtractTag(unsigned &outLen, char *&out, const char *text, const char *tag, const char *rootTag);
void rtlExceptionExtract(unsigned &outLen, char *&out, const char *text, const char *tag); // root "Error", tag "text"
