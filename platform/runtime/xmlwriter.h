#pragma once

// What helpers write rows with, as XML, JSON or plain text.

#include "platform/core/refcount.h"
#include "platform/core/types.h"

enum : unsigned
{
    XWFtrim = 1,           // cut blanks at the end of texts
    XWFopt = 2,            // leave out empty fields
    XWFnoindent = 4,       // no blanks or line ends
    XWFexpandempty = 8,    // "<a></a>" instead of "<a/>"
    XWFonlyindentroot = 16 // line ends only between outermost elements
};

class JsonRecord;

struct IXmlWriter : IInterface // texts are UTF-8; "_" replaces characters that are not allowed in XML names
{
    virtual void outputBeginNested(const char *name, bool nestChildren) = 0;
    virtual void outputEndNested(const char *name) = 0;
    virtual void outputBeginArray(const char *name) = 0; // elements of the same name follow; XML writers write nothing
    virtual void outputEndArray(const char *name) = 0;
    // A name "@x" writes an attribute. A null name writes only the text. The call (0, null, null) ends an open start
    // tag.
    virtual void outputString(unsigned len, const char *text, const char *name) = 0;
    virtual void outputBool(bool, const char *name) = 0;
    // Writes the whole value, whatever the size is.
    virtual void outputInt(int64_t, unsigned size, const char *name) = 0;
    virtual void outputUInt(uint64_t, unsigned size, const char *name) = 0;
    virtual void outputReal(double, const char *name) = 0; // JSON: infinite values and NaN become null
    virtual void outputDecimal(const void *, unsigned len, unsigned precision, bool isSigned, const char *name) = 0;
    virtual void outputData(unsigned len, const void *, const char *name) = 0; // in upper-case hex
    virtual void outputQuoted(const char *text) = 0;                           // writes the text unchanged
    // Returns false if the row has to be written field by field.
    virtual bool outputRecord(const JsonRecord &, const byte *row) { return false; }
};
