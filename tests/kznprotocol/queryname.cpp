#include "kzn/kznprotocol/queryname.h"

#include <gtest/gtest.h>

namespace {

/// Only the beginning of a long text is read for the name. It may end anywhere.
TEST(QueryName, IsFoundWhereverTheBeginningEnds)
{
    const std::string texts[] = {
        R"({"fooRequest": {"@stripWhitespaceFromStoredDataset": "1", "x": ["1", 2]}})",
        R"({"foo": 12})",
        "<m:foo stripWhitespaceFromStoredDataset='0'><x>1</x></m:foo>",
        "<s:Envelope xmlns:s='n'><s:Header><a/></s:Header><s:Body><fooRequestArray/></s:Body></s:Envelope>",
    };
    auto describe = [](const std::string &text) {
        const HttpHelper http;
        RequestName found;
        findQueryName(StringBuffer(text.size(), text.data()),
                      text.find('{') == text.npos ? MarkupFmt_XML : MarkupFmt_JSON, http, found);
        StringBuffer all;
        all.appendFormat("%s:%s %d %d%d%d", found.prefix.text(), found.name.text(), int(found.whitespace), found.isSoap,
                         found.isRequest, found.isRequestArray);
        return std::string(all.text());
    };
    constexpr size_t beginning = 0x10000;
    for (const std::string &text : texts) {
        const std::string expected = describe(text);
        EXPECT_NE(expected.find(":foo "), expected.npos) << expected;
        for (size_t before = 0; before < text.size(); ++before)
            ASSERT_EQ(describe(std::string(beginning - before, ' ') + text), expected) << text.substr(0, before);
    }
}

} // namespace
