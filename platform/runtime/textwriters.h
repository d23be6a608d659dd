#pragma once

// Writers of rows as XML, JSON and plain text.

#include "platform/core/text.h"
#include "platform/runtime/xmlwriter.h"
#include <string_view>
#include <vector>

struct IXmlStreamFlusher
{
    virtual void takeText(StringBuffer &text, bool closing) = 0; // takes the text and empties the buffer
    virtual StringBuffer *queryText() { return nullptr; }        // not null: writers write directly into this text
};

struct IXmlWriterExt : IXmlWriter
{
    virtual void clear() = 0; // drops the text, but remembers the nesting and whether a "," has to follow
    virtual unsigned length() const = 0;
    virtual const char *str() const = 0;
    virtual void flush(bool closing) = 0;
};

// Writes numbers and bools, whose text is the same in all forms.
class PlainValueWriter : public CInterfaceOf<IXmlWriterExt>
{
public:
    void outputBool(bool, const char *name) override;
    void outputInt(int64_t, unsigned size, const char *name) override;
    void outputUInt(uint64_t, unsigned size, const char *name) override;
    void outputReal(double, const char *name) override;
    void outputDecimal(const void *, unsigned len, unsigned precision, bool isSigned, const char *name) override;

protected:
    virtual void writePlain(const char *name, std::string_view text) = 0;

private:
    template <class N> void writeNumber(const char *name, N value);
};

// Holds the text of a writer, and passes it to a flusher if there is one. This happens when an outermost element ends
// and there are 32 KiB, when `flush` is called, and finally in the destructor.
class GatheringWriter : public PlainValueWriter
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
    StringBuffer &out; // refers to `own` or to the flusher's text

private:
    IXmlStreamFlusher *const flusher; // null: the caller takes the text
};

// An outermost element begins after `initialIndent` blanks and ends with a line end. If an element has nested children,
// each child has a line of its own, with one blank more. Otherwise they are in the same line. Objects may be on the
// stack.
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
    void outputReal(double, const char *name) override;
    void outputData(unsigned len, const void *, const char *name) override;
    void outputQuoted(const char *text) override;

protected:
    unsigned nesting = 0; // the number of open elements
    bool tagOpen = false; // the start tag is not complete: attributes may follow, or ">"

private:
    struct Element
    {
        bool childLines; // each child has a line of its own
        bool hasLines = false;
    };
    bool isLeftOut(size_t length) const { return !length && (flags & XWFopt) && !amongItems; }
    void closeTag();
    void startLine();
    void endOutermost();
    void writeName(const char *name);
    void writePlain(const char *name, std::string_view text) override { writeValue(name, text, false); }
    void writeValue(const char *name, std::string_view text, bool encode);

    std::vector<Element> elements; // open elements
    bool amongItems = false;       // values are items of an array, so that empty ones are written, too
};

class CommonJsonWriter : public GatheringWriter
{
public:
    explicit CommonJsonWriter(unsigned flags, unsigned initialIndent = 0, IXmlStreamFlusher * = nullptr);

    void outputBeginNested(const char *name, bool nestChildren) override;
    void outputEndNested(const char *name) override;
    void outputBeginArray(const char *name) override;
    void outputEndArray(const char *name) override; // also writes one "}" for each "/" in the name
    void outputString(unsigned len, const char *text, const char *name) override;
    void outputReal(double, const char *name) override;
    void outputData(unsigned len, const void *, const char *name) override;
    void outputQuoted(const char *text) override;
    bool outputRecord(const JsonRecord &, const byte *row) override;

protected:
    // Writes a delimiter and the indentation, and goes one level deeper; writes neither name nor bracket.
    void beginArrayLevel(bool hasItems = false);
    void endArrayLevel();
    bool isNested() const { return levels.size() > 1; }      // inside an object or array
    bool isNestedArray() const { return levels.size() > 2; } // the open array is inside an object or array
    // Returns true among the outermost members, and among the items of an outermost array.
    bool isOutermost() const { return levels.size() == 1 || (levels.size() == 2 && levels.back().isArray); }
    void writeName(const char *name);

private:
    struct Level
    {
        bool isArray; // items have no names
        bool hasItems = false;
    };
    void beginItem();
    void beginItem(const char *name);
    void writeDelimiter();
    void endItem();
    void writePlain(const char *name, std::string_view text) override;
    void writeQuoted(const char *name, size_t length, const char *text);

    std::vector<Level> levels; // the first one is for the outermost members
};

enum XmlWriterType
{
    WTStandard,
    WTJSONRootless // members without an object around them
};
IXmlWriterExt *createIXmlWriterExt(unsigned flags, unsigned initialIndent, IXmlStreamFlusher *, XmlWriterType);

class SimpleOutputWriter : public PlainValueWriter // plain text; fields are separated by ","
{
public:
    explicit SimpleOutputWriter(bool isCsv = false) : isCsv(isCsv) {} // CSV: texts are quoted if necessary
    void outputBeginNested(const char *name, bool nestChildren) override {}
    void outputEndNested(const char *name) override {}
    void outputBeginArray(const char *name) override {}
    void outputEndArray(const char *name) override {}
    void outputString(unsigned len, const char *text, const char *name) override;
    void outputData(unsigned len, const void *, const char *name) override;
    void outputQuoted(const char *text) override;
    void clear() override;
    unsigned length() const override { return out.length(); }
    const char *str() const override { return out.text(); }
    void flush(bool closing) override {}
    void newline();

private:
    void writePlain(const char *, std::string_view text) override { nextField().append(text.size(), text.data()); }
    StringBuffer &nextField();

    const bool isCsv;
    StringBuffer out;
    bool separatorDue = false;
};
StringBuffer &appendCsvText(StringBuffer &out, size_t len, const char *text); // quoted if necessary

// Writes `header`, or "{", and then "\"Row\": [".
StringBuffer &buildJsonHeader(StringBuffer &out, const char *header, const char *rowTag);
// Writes "]", and then `footer` or "}".
StringBuffer &buildJsonFooter(StringBuffer &out, const char *footer, const char *rowTag);
