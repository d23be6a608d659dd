// XML and JSON as trees. The first byte gives the options of the reader.

#include "platform/tree/json.h"
#include "platform/tree/xml.h"
#include "tests/fuzz/fuzz.h"

namespace {

// Balances the events of a pull reader: open is the present depth, elements the count of all that
// have begun.
class Counter final : public CInterfaceOf<IPTreeNotifyEvent>
{
public:
    void beginNode(const char *, offset_t) override
    {
        ++open;
        ++elements;
    }
    void newAttribute(const char *name, const char *) override { MUST_HOLD(name[0] == '@'); }
    void beginNodeContent(const char *) override {}
    void endNode(const char *, size32_t, const void *, bool, offset_t) override { --open; }
    int open = 0;
    unsigned elements = 0;
};

std::string written(const IPropertyTree &tree, bool isJson)
{
    StringBuffer out;
    if (isJson)
        toJSON(&tree, out, 0, 0);
    else
        toXML(&tree, out, 0, 0);
    return {out.text(), out.length()};
}

Owned<IPropertyTree> read(std::string_view text, PTreeReaderOptions options, bool isJson)
{
    auto length = size32_t(text.size());
    return Owned<IPropertyTree>(isJson ? createPTreeFromJSONString(length, text.data(), ipt_none, options)
                                       : createPTreeFromXMLString(length, text.data(), ipt_none, options));
}

// Holds readers and writer against each other. The tree reader and the pull reader must both
// accept or both refuse a text, and what is written from the tree must stay the same after another
// reading and writing.
void check(std::string_view text, PTreeReaderOptions options, bool isJson)
{
    Owned<IPropertyTree> tree;
    bool isRead = reads([&] { tree = read(text, options, isJson); });

    Owned<Counter> counter(new Counter);
    bool isPulled = reads([&] {
        auto length = size32_t(text.size());
        Owned<IPTreePullReader> reader(isJson ? createJSONPullReader(length, text.data(), *counter, options)
                                              : createXMLPullReader(length, text.data(), *counter, options));
        while (reader->next()) {
        }
    });
    MUST_HOLD(isPulled == isRead);
    if (!isRead)
        return;
    MUST_HOLD(counter->open == 0 && counter->elements);

    std::string first = written(*tree, isJson);
    // The options have already shaped the first tree, so this reading goes without them. Only the
    // two written forms are compared, not the text that came in.
    MUST_HOLD(written(*read(first, ptr_none, isJson), isJson) == first);
}

} // namespace

int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    if (!size)
        return 0;
    // Bits 0 and 1 each switch on one option and the others do nothing: 3 gives both options, 4
    // gives none.
    auto options = PTreeReaderOptions(data[0] & 1 ? ptr_ignoreWhiteSpace : ptr_none) |
                   (data[0] & 2 ? ptr_ignoreNameSpaces : ptr_none);
    std::string_view text = asText(data + 1, size - 1);
    // The very first character decides: a space before a brace sends the text to the XML reader.
    check(text, options, text.starts_with('{') || text.starts_with('['));
    return 0;
}
