#pragma once

#include "platform/core/text.h"
#include "platform/runtime/transform.h"

#include <deque>
#include <string>
#include <vector>

class ISerialInputStream;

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
    unsigned countColumns() const { return allColumns; } // also those that the query does not read
    unsigned getMaxColumns() const { return unsigned(lengths.size()); }
    std::string_view queryLine() const { return line; } // with its terminator; valid until the stream is read again
    /// Splits another text, into all of its columns. `otherSeparator` takes the place of the query's separators.
    std::vector<std::string> getColumns(std::string_view text, char otherSeparator = 0) const;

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

    std::vector<Token> tokens; // the longest come first
    bool startsToken[256];
    size_t longestToken = 1;
    std::vector<unsigned> lengths;
    std::vector<const char *> data;
    unsigned column = 0;
    unsigned allColumns = 0; // also those after maxColumns
    bool isUnterminated = false;
    std::deque<std::string> unescaped; // fields whose text differs from the line
    size_t usedUnescaped = 0;
    std::string_view line; // the last one that was split; borrowed
    size32_t lineLength = 0;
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
