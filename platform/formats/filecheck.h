#pragma once

#include "platform/runtime/transform.h"

#include <set>
#include <string>
#include <vector>

class CSVSplitter;
class IPropertyTree;
class RtlRecord;

/// Decides whether a CSV file can be what the query reads.
///
/// | the file shows | so |
/// |---|---|
/// | one column in the headings and the first row, but several with another separator | it has that separator |
/// | the same only in the headings, which then name two fields | the same: texts of the row have the named separator |
/// | the same only in the headings, which name no fields | the headings are a title |
///
/// Data programs replace good data by what they read, so they also refuse these files:
///
/// | the file shows | so |
/// |---|---|
/// | no line where headings belong | it was not delivered |
/// | a last line without an end, which is a heading or has fewer columns than the line before it | it was cut off |
/// | a zero byte | it was not written completely, or it is in UTF-16 |
/// | the name of a field above the column of another one | a column is missing, is new or has moved |
/// | a number above each column of numbers | the headings are missing |
/// | no column for a field, in any line | the column is missing, or the file is an error message |
///
/// The last three hold if column i becomes field i. If the query has own code for the columns, only this code knows
/// what they should be. And they leave room for good files:
/// - Headings that are no names of fields tell nothing.
/// - A title can end in " 2024", and 2024 can be the heading of a field `sold2024`.
/// - If only some lines lack a column, the field is empty there.
class CsvCheck
{
public:
    /// `fields` is null if the query has own code for the columns.
    void begin(const RtlRecord *fields, bool isForData);
    /// Call this after the split of each line. `headings` is the number of header lines from this one on.
    void checkLine(const CSVSplitter &line, unsigned headings);
    void checkEnd(unsigned headings) const;
    unsigned countShortLines() const { return shortLines; } // whose last fields stay empty

private:
    void checkWhole(const CSVSplitter &line, bool isHeading);
    void checkHeadings(const std::vector<std::string> &headings) const;
    void checkSeparator(const CSVSplitter &row, const std::string &headings) const;

    const RtlRecord *fields = nullptr; // borrowed from the format
    bool isForData = false;
    std::string title; // the headings if they are in one column; empty after the first row
    unsigned columnsBefore = 0, mostColumns = 0, shortLines = 0;
    unsigned neededColumns = 0; // up to the last field that has one
};

/// Decides whether an XML or JSON file can be what a data program reads.
///
/// | the file shows | so |
/// |---|---|
/// | rows, and one of them has one of the fields | it can |
/// | no rows, but the array or XML element that they belong to | it can: the list is empty |
/// | anything else | it is an error message, or empty |
///
/// Rows may leave out a field. If all rows leave it out, but have the same word in another form, such as "Prices" for
/// `price`, somebody has renamed it. Otherwise only people can tell.
class MarkupCheck
{
public:
    void notePlace() { hasPlace = true; } // that rows belong to
    /// `format` is null if nobody knows which fields the rows should have.
    void noteRow(const IPropertyTree &row, IOutputMetaData *format);
    bool hasNoRows() const { return !hasRows; }
    bool isOther() const { return hasRows ? !paths.empty() && missing.size() == paths.size() : !hasPlace; }
    /// Call this after the last row. Throws if a field was renamed. Returns the others that no row has had, each with
    /// the most similar name that is there.
    std::vector<std::string> checkFields(const char *file) const;

private:
    void addFields(const RtlRecord &record, const std::string &parent);

    bool hasPlace = false, hasRows = false;
    std::vector<std::string> paths, missing; // of all fields, and of those that no row has had so far
    std::set<std::string> names;             // of everything in the first rows that lack a field
    unsigned rowsForNames = 1000;            // how many more rows are looked at for names
};
