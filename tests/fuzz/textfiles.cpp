// Text files that are read as rows: however few bytes come at a time, the rows are the same, and so is what is refused.
// The first byte of the input tells how many; the rest is XML, JSON or CSV, as its first character tells.

#include "platform/formats/csv.h"
#include "platform/formats/markupparse.h"
#include "platform/io/stream.h"
#include "tests/fuzz/fuzz.h"
#include "tests/fuzz/memoryfile.h"

namespace {

class Rows : public IXMLSelect
{
public:
    void match(IColumnProvider &entry, offset_t start, offset_t end) override
    {
        found += std::to_string(start) + "-" + std::to_string(end);
        for (const char *path : {"", "name", "@id", "tags/Item"})
            if (std::string_view text; entry.queryText(path, text))
                found.append(" ").append(text);
        if (std::string_view text; entry.queryContents("name", text))
            found.append(" ").append(text);
        found += '\n';
    }
    std::string found;
};

/// By its code: what Expat says of damaged markup depends on where a piece of it ended.
template <class F> void orRefusal(std::string &found, F read)
{
    try {
        read();
    } catch (IException *e) {
        Owned<IException> refusal(e);
        found += std::to_string(refusal->errorCode());
    }
}

Owned<ISerialInputStream> open(const std::string &text, size_t atOnce)
{
    Owned<MemoryFile> file(new MemoryFile(text, atOnce));
    return Owned<ISerialInputStream>(createFileSerialStream(file.get()));
}

std::string readMarkup(const std::string &text, size_t atOnce)
{
    Rows rows;
    orRefusal(rows.found, [&] {
        Owned<ISerialInputStream> in = open(text, atOnce);
        Owned<IXMLParse> parse(text[0] == '<' ? createXMLParse(in.get(), "*/Row", rows, ptr_none, true)
                                              : createJSONParse(in.get(), "*/Row", rows, ptr_none, true));
        while (parse->next()) {
        }
    });
    return rows.found;
}

std::string readLines(const std::string &text, size_t atOnce)
{
    constexpr unsigned columns = 3, longestLine = 10000;
    struct : ICsvParameters
    {
    } parameters;
    CSVSplitter splitter;
    splitter.init(columns, &parameters, nullptr, nullptr, "\n,\r\n,;;;", "\\\\");
    std::string found;
    orRefusal(found, [&] {
        Owned<ISerialInputStream> in = open(text, atOnce);
        while (const size32_t length = splitter.splitLine(in.get(), longestLine)) {
            for (unsigned i = 0; i < columns; i++)
                found.append(splitter.queryData()[i], splitter.queryLengths()[i]) += '|';
            found += '\n';
            in->skip(length);
        }
    });
    return found;
}

} // namespace

int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    if (size < 2)
        return 0;
    const size_t atOnce = data[0] % 32 + 1;
    std::string text(asText(data + 1, size - 1));
    if (strchr("<{[", text[0])) {
        MUST_HOLD(readMarkup(text, atOnce) == readMarkup(text, SIZE_MAX));
    } else {
        constexpr size_t firstLook = 4096; // of the splitter, which ends within the input
        text.insert(0, firstLook - data[0], 'x');
        MUST_HOLD(readLines(text, atOnce) == readLines(text, SIZE_MAX));
    }
    return 0;
}
