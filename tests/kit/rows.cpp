/*
 * Turns text into rows and rows back into text, guided by the record's format. RowParser descends
 * through the text once: rows hold values, and a "{" starts a child dataset that is parsed by the
 * same loop with its own allocator. appendRow() goes the other way, and calls itself through
 * appendRows() for child datasets. rowsOf() only splits such text and knows nothing of fields.
 */
#include "tests/kit/rows.h"
#include "platform/core/text.h"
#include "platform/runtime/datasetbuilder.h"
#include "platform/runtime/record.h"
#include "platform/runtime/rowwriter.h"

namespace {

// Consumes `rest` from the front. It holds only a view, so the text must outlive the parser.
class RowParser
{
public:
    explicit RowParser(std::string_view text) : rest(text) {}

    /// Calls take(row) for each row and endGroup() for each "|", until the end or a "}".
    template <class Take, class EndGroup> void parse(IEngineRowAllocator &allocator, Take take, EndGroup endGroup)
    {
        // For "1,a | 3,c" this takes a row, ends the group and takes another row. A "}" stops the
        // loop but is not consumed, as it belongs to parseChildren().
        while (!isAtEnd()) {
            if (accept('|')) {
                endGroup();
                continue;
            }
            take(parseRow(allocator));
            // Optional, since a row can also end at a "|", a "}" or the end of the text.
            accept(';');
        }
    }

private:
    const void *parseRow(IEngineRowAllocator &allocator)
    {
        const RtlRecord &record = *allocator.queryOutputMeta()->queryTypeInfo();
        RtlDynamicRowBuilder builder(&allocator);
        RtlRowWriter writer(builder, record);
        do {
            // The writer's position tells which field comes next, and so which child format
            // applies.
            if (accept('{'))
                parseChildren(allocator, record.typeOf(writer.queryPosition()), writer);
            else
                writer.put(parseValue());
        } while (accept(','));
        return builder.finish(writer.finish());
    }
    void parseChildren(IEngineRowAllocator &allocator, const RtlFieldType &type, RtlRowWriter &writer)
    {
        Owned<IEngineRowAllocator> children(allocator.getChildAllocator(type.child.get()));
        RtlLinkedDatasetBuilder rows(children.get());
        // Inside braces, a "|" adds a null row, which stands for a free slot of a dictionary. "{1
        // | 2}" comes back from appendRow() as "{1; -; 2}".
        parse(
            *children, [&](const void *row) { rows.append(row); }, [&] { rows.append(nullptr); });
        REQUIRE(accept('}'));
        writer.putRows(rows.count(), rows.linkRows());
    }
    std::string_view parseValue()
    {
        skipBlanks();
        // Without a delimiter the search gives npos, and min() then takes all that is left.
        size_t length = std::min(rest.find_first_of(",;|}"), rest.size());
        std::string_view value = rest.substr(0, length);
        rest.remove_prefix(length);
        // Cuts trailing blanks. If there are only blanks, npos + 1 wraps to 0 and the value is
        // empty.
        return value.substr(0, value.find_last_not_of(" \n") + 1);
    }
    bool accept(char expected)
    {
        skipBlanks();
        if (rest.empty() || rest.front() != expected)
            return false;
        rest.remove_prefix(1);
        return true;
    }
    bool isAtEnd()
    {
        skipBlanks();
        return rest.empty() || rest.front() == '}';
    }
    // If nothing but blanks remains, npos is limited to the size, so that all of it is removed.
    void skipBlanks() { rest.remove_prefix(std::min(rest.find_first_not_of(" \n"), rest.size())); }

    std::string_view rest;
};

void appendRows(std::string &out, IOutputMetaData &meta, size32_t count, const byte **rows)
{
    for (size32_t i = 0; i < count; ++i) {
        if (i)
            out += "; ";
        if (rows[i])
            appendRow(out, meta, rows[i]);
        else
            out += "-"; // a free slot of a dictionary
    }
}

} // namespace

IOutputMetaData *createTestMeta(const char *layout, std::string_view text)
{
    return createRecordMeta(layout, text.find('|') != text.npos);
}

void parseRows(quirnmem::RowArray &out, IEngineRowAllocator &allocator, std::string_view text)
{
    RowParser(text).parse(
        allocator, [&](const void *row) { out.append(row); }, [&] { out.append(nullptr); });
}

void appendRow(std::string &out, IOutputMetaData &meta, const void *row)
{
    const RtlRecord &record = *meta.queryTypeInfo();
    RtlDynRow view(record, row);
    for (unsigned i = 0; i < record.countFields(); ++i) {
        if (i)
            out += ",";
        const RtlFieldType &type = record.typeOf(i);
        // A child dataset is an array of row pointers, not text, so it is written here with the
        // format of its own rows.
        if (type.kind == RtlTypeKind::dataset) {
            size32_t count = 0;
            const byte **rows = view.queryRows(i, count);
            out += "{";
            appendRows(out, *type.child, count, rows);
            out += "}";
        } else {
            StringBuffer text;
            out += type.appendText(view.queryField(i), text).text();
        }
    }
}

std::multiset<std::string> rowsOf(const std::string &text)
{
    // A multiset, so that duplicate rows still count: "1; 2; 2" gives three entries.
    std::multiset<std::string> rows;
    // Skips the two characters of the separator. After the last row, `begin` lies past the end and
    // the loop stops.
    for (size_t begin = 0, end; begin < text.size(); begin = end + 2) {
        end = std::min(text.find("; ", begin), text.size());
        rows.insert(text.substr(begin, end - begin));
    }
    return rows;
}
