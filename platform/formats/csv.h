#pragma once

#include "platform/core/text.h"
#include "platform/runtime/transform.h"

#include <deque>
#include <string>
#include <vector>

class ISerialInputStream;
class RtlRecord;

/// Splits lines of CSV into columns. It copies a field only if necessary.
///
/// A field that begins with a quote ends at the next single quote. A doubled quote stands for one quote. Separators and
/// line ends between the quotes belong to the field.
class CSVSplitter
{
public:
    /// The texts are lists of alternatives, separated by ",". They may contain the escapes \, \t \r \n and \\. Null
    /// uses the lists of the parameters.
    void init(unsigned maxColumns, ICsvParameters *parameters, const char *quotes, const char *separators,
              const char *terminators, const char *escapes);

    /// Splits the next line without consuming it. Returns the length of the line with its terminator, or 0 at the end.
    size32_t splitLine(ISerialInputStream *in, size32_t maxRowSize);
    /// Returns the length of the line with its terminator, or `available` if there is no terminator.
    size32_t splitLine(size32_t available, const byte *line);
    size32_t lineSize() const { return lineLength; }  // returns the result of the last split
    bool isUnended() const { return isUnterminated; } // returns whether the last split has found a line without an end
    /// The same for a line that also has fewer columns than the line before it.
    bool isCutOff() const { return isUnterminated && allColumns < columnsBefore; }
    /// Call this after the split of the headings. If the file seems to have another separator, the split of the next
    /// line throws. Otherwise the first field of each row would get the whole line.
    void checkHeadings();
    /// Call this after the split of the headings, too. If they have the names of all fields, but not in the order of
    /// the fields, returns the column of each field. Otherwise returns nothing: headings in other words tell nothing.
    std::vector<unsigned> findOtherOrder(const RtlRecord &fields) const;

    // These return arrays with maxColumns entries, which are valid until the next split. Columns that the line does not
    // have are empty.
    const unsigned *queryLengths() const { return lengths.data(); }
    const char *const *queryData() const { return data.data(); }
    void reset();

private:
    enum Kind : uint8_t
    {
        plain,
        quote,
        separator,
        terminator,
        escape
    };
    struct Token
    {
        std::string text;
        Kind kind;
    };
    struct Found
    {
        Kind kind;
        size32_t length;
    };
    enum class End : uint8_t
    {
        terminated,
        unterminated, // the text ended before a terminator
        openQuote     // the text ended between quotes
    };

    void addTokens(const char *list, Kind kind, const char *(ICsvParameters::*at)(unsigned),
                   ICsvParameters *parameters);
    Found find(const char *at, const char *end) const;
    class Line;
    End split(const char *text, size32_t available);
    void refuseOtherLineEnds(const char *text, size32_t available);
    void addColumn(const char *from, const char *to);
    void checkFirstRow();

    std::vector<Token> tokens; // the longest come first
    bool startsToken[256];
    size_t longestToken = 1;
    std::vector<unsigned> lengths;
    std::vector<const char *> data;
    unsigned column = 0;
    unsigned allColumns = 0;    // also those after maxColumns
    unsigned columnsBefore = 0; // the same for the line before, if the lines come from a stream
    bool isUnterminated = false;
    std::deque<std::string> unescaped; // fields whose text differs from the line
    size_t usedUnescaped = 0;
    std::string_view line; // the last one that was split; borrowed
    size32_t lineLength = 0;
    // What may be the separator of the file, and how often the headings have it. They may also be a title.
    char otherSeparator = 0;
    size_t numOthers = 0; // set only until the next line is split
};

/// Writes one line of CSV.
class CSVOutputStream : public StringBuffer, public ICsvFieldWriter
{
public:
    void init(ICsvParameters *parameters, bool second); // `second` has no effect
    void beginLine();                                   // clears the text
    void writeHeaderLn(size32_t length, const char *text);
    void endLine();

    void writeText(unsigned len, const char *utf8) override;
    void writeInt(int64_t value) override;
    void writeUInt(uint64_t value) override;
    void writeReal(double value) override;
    void writeBool(bool value) override;
    void writeData(unsigned len, const void *bytes) override;

private:
    StringBuffer &nextField();
    bool needsQuotes(std::string_view text) const;

    std::string quote, separator, terminator, escape;
    bool separatorDue = false;
};
