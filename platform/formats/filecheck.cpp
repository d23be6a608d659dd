/*
 * Tells from the content of a CSV, XML or JSON file whether it fits the fields that a query reads,
 * and throws user errors for files that do not. For CSV, `begin` clears the state, `checkLine`
 * takes the split lines in order, and `checkEnd` judges what shows only after the last one;
 * headings that fill one column wait in `title` for the first row. For markup, `noteRow` strikes
 * the paths that a row has from `missing` and collects names, among which `checkFields` then looks
 * for renamed fields.
 */
#include "platform/formats/filecheck.h"
#include "platform/core/error.h"
#include "platform/core/misspelt.h"
#include "platform/formats/csv.h"
#include "platform/runtime/record.h"
#include "platform/runtime/recordmeta.h"
#include "platform/runtime/scalar.h"
#include "platform/tree/tree.h"

#include <algorithm>
#include <utility>

// ---- CSV -------------------------------------------------------------------------------------------------------

void CsvCheck::begin(const RtlRecord *newFields, bool isForDataProgram)
{
    *this = {};
    fields = newFields;
    isForData = isForDataProgram;
    // Ends as the number of the last single, non-virtual field plus one: with single fields 0 and
    // 1 and a virtual field 2 it is 2. Without `fields` it stays 0, so no line counts as short.
    for (unsigned i = 0; fields && i < fields->countFields(); ++i)
        if (fields->typeOf(i).isSingle() && fields->queryField(i).virtualKind == RtlVirtual::none)
            neededColumns = i + 1;
}

void CsvCheck::checkLine(const CSVSplitter &line, unsigned headings)
{
    if (isForData)
        checkWhole(line, headings);
    // `headings` counts down to the first row, so 1 is the last header line. Only this one is
    // compared with the fields.
    if (headings == 1) {
        if (line.countColumns() == 1 && line.getMaxColumns() > 1)
            title = line.queryLine();
        if (isForData && fields)
            checkHeadings(line.getColumns(line.queryLine()));
    } else if (!headings && !title.empty()) {
        checkSeparator(line, std::exchange(title, {}));
    }
}

void CsvCheck::checkWhole(const CSVSplitter &line, bool isHeading)
{
    const unsigned columns = line.countColumns();
    if (line.queryLine().find('\0') != std::string_view::npos)
        throwError(MSGAUD_user, errorBadText,
                   "The file has a zero byte. It may not have been delivered whole, or it is in UTF-16: save it in "
                   "UTF-8");
    // A row is compared with the line before it: after 5 columns, an unended line with 3 is
    // refused and one with 5 passes. The first line has 0 before it and cannot fail as a row.
    if (line.isUnended() && (isHeading || columns < columnsBefore))
        throwError(MSGAUD_user, errorBadText,
                   "The file may have been cut off: its last line has no line end. If the file is whole, add it");
    columnsBefore = columns;
    mostColumns = std::max(mostColumns, columns);
    shortLines += !isHeading && columns < neededColumns;
}

void CsvCheck::checkEnd(unsigned headings) const
{
    if (isForData && headings)
        throwError(MSGAUD_user, errorBadText, "The file has no headings. It may not have been delivered whole");
    // Fields below `mostColumns` had a column in some line. With 3 columns at most and 5 needed,
    // fields 3 and 4 are looked at. If `mostColumns` is 0, as it stays when `checkWhole` never
    // ran, nothing is reported.
    for (unsigned i = mostColumns; mostColumns && i < neededColumns; ++i)
        if (fields->typeOf(i).isSingle() && fields->queryField(i).virtualKind == RtlVirtual::none)
            throwErrorf(MSGAUD_user, errorBadText,
                        "No line of the file has a column for the field \"%s\". If the file is right, read it with a "
                        "format that has only its columns",
                        fields->nameOf(i));
}

static unsigned findNamed(const RtlRecord &fields, const std::string &heading)
{
    std::string name(trimBlanks(heading));
    std::replace(name.begin(), name.end(), ' ', '_'); // which names of fields have instead
    return fields.findField(name);
}

/// Returns whether the heading of a number field is a number that is not part of the field's name.
static bool isValue(const RtlField &field, const std::string &heading)
{
    std::string room(field.type.getMinSize(), 0);
    return !heading.empty() && heading[0] != ' ' && field.name.find(heading) == std::string::npos &&
           rtlStoreFixed(field.type, reinterpret_cast<byte *>(room.data()), heading);
}

void CsvCheck::checkHeadings(const std::vector<std::string> &headings) const
{
    std::vector<unsigned> named;
    for (const std::string &heading : headings)
        named.push_back(findNamed(*fields, heading));
    for (unsigned column = 0; column < named.size(); ++column) {
        const unsigned field = named[column];
        // With fields a, b, c and headings a, c, column 1 names field 2, which is past the last
        // column: refused. Headings a, c, c pass, because column 2 carries its own name too. The
        // tests for `NotFound` and the size come first, since they guard `named[field]`.
        if (field != NotFound && field != column && (field >= named.size() || named[field] != field))
            throwErrorf(MSGAUD_user, errorBadText,
                        "Column %u has the heading \"%s\", but this is field %u. Columns become fields in their order. "
                        "If none is missing, change the order of the fields or of the columns",
                        column + 1, fields->nameOf(field), field + 1);
    }

    unsigned numbers = 0, values = 0, first = 0;
    for (unsigned i = fields->countFields(); i--;)
        if (fields->typeOf(i).isNumber() && fields->typeOf(i).kind != RtlTypeKind::boolean) {
            ++numbers;
            // A field without a heading counts as no value. So if both counts agree below,
            // `headings[first]` exists.
            values += i < headings.size() && isValue(fields->queryField(i), headings[i]);
            first = i;
        }
    // Without the test of `numbers`, a format with no number fields would be refused, as 0 equals
    // 0.
    if (numbers && values == numbers)
        throwErrorf(MSGAUD_user, errorBadText,
                    "The file seems to have no headings: \"%s\" stands above the column of the field \"%s\". If it "
                    "is a heading, make it a part of the field's name",
                    headings[first].c_str(), fields->nameOf(first));
}

void CsvCheck::checkSeparator(const CSVSplitter &row, const std::string &headings) const
{
    const auto isName = [&](const std::string &name) { return fields && findNamed(*fields, name) != NotFound; };
    for (const char separator : {',', ';', '|', '\t'}) {
        const std::vector<std::string> names = row.getColumns(headings, separator);
        // Headings "id;name" above the row "7;x,y", read with commas, are refused if both names
        // are fields, although the row has two columns. If the row also has one column, the names
        // do not matter.
        if (names.size() > 1 && row.getColumns(row.queryLine(), separator).size() > 1 &&
            (row.countColumns() == 1 || std::ranges::count_if(names, isName) > 1))
            throwErrorf(MSGAUD_user, errorBadText,
                        "The columns of the file are separated by \"%s\", but the query names another separator",
                        separator == '\t' ? "\\t" : std::string(1, separator).c_str());
    }
}

// ---- XML and JSON ----------------------------------------------------------------------------------------------

/// Between a list and the fields of its rows there may be an element "Row".
static constexpr const char *inRows = "//";

void MarkupCheck::addFields(const RtlRecord &record, const std::string &parent)
{
    for (unsigned i = 0; i < record.countFields(); ++i) {
        if (record.queryField(i).virtualKind != RtlVirtual::none)
            continue;
        // A list `items` with a field `price` gives the paths "items" and "items//price", if the
        // markup has the same names.
        paths.push_back(parent + queryRecordMeta(record).queryMarkupName(i).path);
        if (record.typeOf(i).hasRows())
            addFields(*record.typeOf(i).child->queryTypeInfo(), paths.back() + inRows);
    }
}

void MarkupCheck::noteRow(const IPropertyTree &row, IOutputMetaData *format)
{
    // The first row sets `hasRows` even if no fields are known. Then `paths` stays empty and
    // `isOther` is false.
    if (!std::exchange(hasRows, true) && queryRecordMeta(format)) {
        addFields(*format->queryTypeInfo(), "");
        missing = paths;
    }
    std::erase_if(missing, [&](const std::string &path) { return row.exists(path.c_str()); });
    if (missing.empty() || !rowsForNames)
        return;
    --rowsForNames;
    for (const IPropertyTree &member : eachMatch(row, "//*"))
        names.insert(member.queryName());
}

/// Returns what is the same in "unit_price", "UnitPrice" and "unitPrices".
static std::string wordOf(std::string_view name)
{
    std::string word;
    for (const char c : name)
        if (c != '_' && c != '-')
            word += char(tolower(byte(c)));
    // A name of nothing but "s" becomes empty, because `npos` plus one is 0.
    word.erase(word.find_last_not_of('s') + 1);
    return word;
}

std::vector<std::string> MarkupCheck::checkFields(const char *file) const
{
    const auto nameIn = [](const std::string &path) { return path.substr(path.rfind('/') + 1); };
    std::set<std::string> others = names;
    for (const std::string &path : paths)
        others.erase(nameIn(path));
    std::vector<std::string> unseen;
    for (const std::string &path : missing) {
        // If a whole list is missing, its fields are not reported as well: "items" covers
        // "items//price", but not "items2".
        const auto isInMissing = [&](const std::string &list) { return path.starts_with(list + inRows); };
        if (std::ranges::any_of(missing, isInMissing))
            continue;
        const std::string field = nameIn(path);
        MeantName name(field);
        for (const std::string &other : others) {
            if (wordOf(other) == wordOf(field))
                throwErrorf(MSGAUD_user, errorBadText,
                            "No row of %s has \"%s\", but there is \"%s\". Give the field this name. If rows can "
                            "have both, add a field for the other one",
                            file, field.c_str(), other.c_str());
            name.compare(other);
        }
        unseen.push_back(name.describe());
    }
    return unseen;
}
