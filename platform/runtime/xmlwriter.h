#pragma once

// Rows as XML, JSON and plain text.

#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/core/types.h"
#include <string>
#include <vector>

enum : unsigned
{
    XWFtrim = 1,           // texts without trailing blanks
    XWFopt = 2,            // empty fields left out
    XWFnoindent = 4,       // no blanks or line ends
    XWFexpandempty = 8,    // "<a></a>" instead of "<a/>"
    XWFonlyindentroot = 16 // line ends between outermost elements only
};

class JsonRecord;

struct IXmlWriter : IInterface // texts are UTF-8; names that are no XML names have their bad characters replaced by "_"
{
    virtual void outputBeginNested(const char *name, bool nestChildren) = 0;
    virtual void outputEndNested(const char *name) = 0;
    virtual void outputBeginArray(const char *name) = 0; // elements of one name follow; XML writes nothing
    virtual void outputEndArray(const char *name) = 0;
    // Name "@x": an attribute. Null: text only; (0, null, null) completes an open start tag.
    virtual void outputString(unsigned len, const char *text, const char *name) = 0;
    virtual void outputBool(bool, const char *name) = 0;
    virtual void outputInt(int64_t, unsigned size, const char *name) = 0; // the whole value whatever the size
    virtual void outputUInt(uint64_t, unsigned size, const char *name) = 0;
    virtual void outputReal(double, const char *name) = 0; // JSON: not finite = null
    virtual void outputDecimal(const void *, unsigned len, unsigned precision, bool isSigned, const char *name) = 0;
    virtual void outputData(unsigned len, const void *, const char *name) = 0;       // upper-case hex
    virtual void outputQuoted(const char *text) = 0;                                 // unchanged
    virtual bool outputRecord(const JsonRecord &, const byte *row) { return false; } // false: field by field, please
};

struct IXmlStreamFlusher
{
    virtual void takeText(StringBuffer &text, bool closing) = 0; // takes what is there and empties it
    virtual StringBuffer *queryText() { return nullptr; }        // not null: writers write there at once
};

struct IXmlWriterExt : IXmlWriter
{
    virtual void clear() = 0; // drops the text, but keeps the nesting and whether a "," is due
    virtual unsigned length() const = 0;
    virtual const char *str() const = 0;
    virtual void flush(bool closing) = 0;
};

// The text of a writer and its way out. A flusher that takes text gets it at the end of an outermost element once 32
// KiB are there, by flush, and for the last time by the destructor.
class GatheringWriter : public CInterfaceOf<IXmlWriterExt>
{
public:
    ~GatheringWriter() override;

    void clear() override { out.clear(); }
    unsigned length() const override { return out.length(); }
    const char *str() const override { return out.text(); }
    void flush(bool closing) override;

protected:
    GatheringWriter(unsigned flags, unsigned initialIndent, IXmlStreamFlusher *);
    bool isFlushDue() const;

    const unsigned flags, initialIndent;

private:
    StringBuffer own;

protected:
    StringBuffer &out; // `own`, or the flusher's

private:
    IXmlStreamFlusher *const flusher; // null: nobody takes the text from here
};

// An outermost element begins after `initialIndent` blanks and ends with a line end. Children of an element that nests
// them stand on lines of their own, one blank deeper, else inside the same line. May stand on the stack.
class CommonXmlWriter : public GatheringWriter
{
public:
    explicit CommonXmlWriter(unsigned flags, unsigned initialIndent = 0, IXmlStreamFlusher *flusher = nullptr)
        : GatheringWriter(flags, initialIndent, flusher)
    {
    }

    void outputBeginNested(const char *name, bool nestChildren) override;
    void outputEndNested(const char *name) override;
    void outputBeginArray(const char *name) override { amongItems = true; }
    void outputEndArray(const char *name) override { amongItems = false; }
    void outputString(unsigned len, const char *text, const char *name) override;
    void outputBool(bool, const char *name) override;
    void outputInt(int64_t, unsigned size, const char *name) override;
    void outputUInt(uint64_t, unsigned size, const char *name) override;
    void outputReal(double, const char *name) override;
    void outputDecimal(const void *, unsigned len, unsigned precision, bool isSigned, const char *name) override;
    void outputData(unsigned len, const void *, const char *name) override;
    void outputQuoted(const char *text) override;

protected:
    unsigned nesting = 0; // open elements
    bool tagOpen = false; // a start tag still waits for attributes or its ">"

private:
    struct Element
    {
        bool childLines; // children stand on lines of their own
        bool hasLines = false;
    };
    bool isLeftOut(size_t length) const { return !length && (flags & XWFopt) && !amongItems; }
    void closeTag();
    void startLine();
    void endOutermost();
    void writeName(const char *name);
    void writeValue(const char *name, size_t length, const char *text, bool encode);
    template <class N> void writeWhole(const char *name, N value);

    std::vector<Element> elements; // the open ones
    bool amongItems = false;       // values right in an array: each has its place, empty ones, too
};

class CommonJsonWriter : public GatheringWriter
{
public:
    explicit CommonJsonWriter(unsigned flags, unsigned initialIndent = 0, IXmlStreamFlusher * = nullptr);

    void outputBeginNested(const char *name, bool nestChildren) override;
    void outputEndNested(const char *name) override;
    void outputBeginArray(const char *name) override;
    void outputEndArray(const char *name) override; // also one "}" for each "/" in the name
    void outputString(unsigned len, const char *text, const char *name) override;
    void outputBool(bool, const char *name) override;
    void outputInt(int64_t, unsigned size, const char *name) override;
    void outputUInt(uint64_t, unsigned size, const char *name) override;
    void outputReal(double, const char *name) override;
    void outputDecimal(const void *, unsigned len, unsigned precision, bool isSigned, const char *name) override;
    void outputData(unsigned len, const void *, const char *name) override;
    void outputQuoted(const char *text) override;
    bool outputRecord(const JsonRecord &, const byte *row) override;

protected:
    void beginArrayLevel(bool hasItems = false); // delimiter, indent, one level deeper; writes no name or bracket
    void endArrayLevel();
    bool isNested() const { return levels.size() > 1; }      // in anything
    bool isNestedArray() const { return levels.size() > 2; } // the array that is open lies in something
    // Among the members outside of everything, or the items of an array there
    bool isOutermost() const { return levels.size() == 1 || (levels.size() == 2 && levels.back().isArray); }
    void writeName(const char *name);

private:
    struct Level
    {
        bool isArray; // its items have no names
        bool hasItems = false;
    };
    void beginItem();
    void beginItem(const char *name);
    void writeDelimiter();
    void endItem();
    void writeValue(const char *name, size_t length, const char *text);
    template <class N> void writeWhole(const char *name, N value);
    void writeQuoted(const char *name, size_t length, const char *text);

    std::vector<Level> levels; // the first holds the members written outermost
};

enum XmlWriterType
{
    WTStandard,
    WTJSONRootless // members without an outer object
};
IXmlWriterExt *createIXmlWriterExt(unsigned flags, unsigned initialIndent, IXmlStreamFlusher *, XmlWriterType);

class SimpleOutputWriter : public CInterfaceOf<IXmlWriterExt> // plain text, fields joined by ","
{
public:
    explicit SimpleOutputWriter(bool isCsv = false) : isCsv(isCsv) {} // CSV: texts are quoted where they have to be
    void outputBeginNested(const char *name, bool nestChildren) override {}
    void outputEndNested(const char *name) override {}
    void outputBeginArray(const char *name) override {}
    void outputEndArray(const char *name) override {}
    void outputString(unsigned len, const char *text, const char *name) override;
    void outputBool(bool, const char *name) override;
    void outputInt(int64_t, unsigned size, const char *name) override;
    void outputUInt(uint64_t, unsigned size, const char *name) override;
    void outputReal(double, const char *name) override;
    void outputDecimal(const void *, unsigned len, unsigned precision, bool isSigned, const char *name) override;
    void outputData(unsigned len, const void *, const char *name) override;
    void outputQuoted(const char *text) override;
    void clear() override;
    unsigned length() const override { return out.length(); }
    const char *str() const override { return out.text(); }
    void flush(bool closing) override {}
    void newline();

private:
    StringBuffer &nextField();

    const bool isCsv;
    StringBuffer out;
    bool separatorDue = false;
};
StringBuffer &appendCsvText(StringBuffer &out, size_t len, const char *text); // quoted when it has to be

StringBuffer &buildJsonHeader(StringBuffer &out, const char *header, const char *rowTag); // header or "{", "\"Row\": ["
StringBuffer &buildJsonFooter(StringBuffer &out, const char *footer, const char *rowTag); // "]", footer or "}"
