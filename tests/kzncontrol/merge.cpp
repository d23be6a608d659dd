#include "kzn/kzncontrol/merge.h"
#include "platform/tree/xml.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

static std::string mergeAll(void (*merge)(IPropertyTree *, IPropertyTree *), const std::vector<std::string> &servers)
{
    Owned<IPropertyTree> merged(createPTree("Endpoint"));
    for (const std::string &server : servers)
        merge(merged.get(),
              Owned<IPropertyTree>(createPTreeFromXMLString(("<Endpoint>" + server + "</Endpoint>").c_str())).get());
    StringBuffer text;
    std::string all = toXML(merged.get(), text, 0, ptw_oneLine).text();
    return all.substr(10, all.size() - 21);
}

static std::string query(const std::string &nodes)
{
    return "<Query id=\"q\"><Graphs><Graph name=\"graph1\"><xgmml><graph>" + nodes +
           "</graph></xgmml></Graph></Graphs></Query>";
}

static std::string att(const std::string &name, const std::string &value)
{
    return "<att name=\"" + name + "\" value=\"" + value + "\"/>";
}

TEST(Merge, StatisticsOfNodes)
{
    std::string kind = att("_kind", "7"), label = att("label", "Read");
    auto node = [](const std::string &id, const std::string &atts) {
        return "<node id=\"" + id + "\">" + atts + "</node>";
    };
    struct
    {
        std::string first, second, merged;
    } cases[] = {
        {node("5", label + att("NumRowsProcessed", "10")), node("5", label + att("NumRowsProcessed", "15")),
         node("5", label + att("NumRowsProcessed", "25"))},
        {node("5", att("SizeMaxRow", "9") + att("TimeTotal", "1")),
         node("5", att("SizeMaxRow", "7") + att("TimeTotal", "2") + att("SizeSpill", "3")),
         node("5", att("SizeMaxRow", "9") + att("TimeTotal", "3") + att("SizeSpill", "3"))},
        {node("5", label), node("5", att("label", "Write")), node("5", label + att("label", "Write"))},
        {node("5", kind), node("6", kind), node("5", kind) + node("6", kind)},
        // a node that stands for a subgraph, with and without a name for that
        {node("1", "<att><graph>" + node("2", att("NumStarts", "1")) + "</graph></att>"),
         node("1", "<att><graph>" + node("2", att("NumStarts", "2")) + node("3", kind) + "</graph></att>"),
         node("1", "<att><graph>" + node("2", att("NumStarts", "3")) + node("3", kind) + "</graph></att>")},
        {node("1", "<att name=\"_kind\" value=\"1\"><graph>" + node("2", att("NumStarts", "1")) + "</graph></att>"),
         node("1", "<att name=\"_kind\" value=\"1\"><graph>" + node("2", att("NumStarts", "2")) + "</graph></att>"),
         node("1", "<att name=\"_kind\" value=\"1\"><graph>" + node("2", att("NumStarts", "3")) + "</graph></att>")},
    };
    for (auto &c : cases)
        EXPECT_EQ(mergeAll(mergeStats, {query(c.first), query(c.second)}), query(c.merged));
    std::string failure = "<Exception><Code>1403</Code></Exception>";
    EXPECT_EQ(mergeAll(mergeStats, {failure, query(cases[0].first), failure}),
              failure + query(cases[0].first) + failure);
}

TEST(Merge, QueriesCountTheServers)
{
    auto server = [](const char *content) { return std::string("<Queries reporting=\"1\">") + content + "</Queries>"; };
    EXPECT_EQ(
        mergeAll(mergeQueries,
                 {server("<Query id=\"a\"/><Query id=\"b\" suspended=\"true\"/><Query/><Alias id=\"x\" query=\"a\"/>"),
                  "<Exception/>", server("<Query id=\"b\" suspended=\"1\"/><Alias id=\"x\" query=\"a\"/>"),
                  server("<Query id=\"b\"/><Query id=\"it&apos;s\"/>")}),
        "<Queries reporting=\"3\"><Query id=\"a\"/><Query id=\"b\" suspended=\"2\"/><Alias id=\"x\" query=\"a\"/>"
        "<Query id=\"it&apos;s\"/></Queries><Exception/>");
}
