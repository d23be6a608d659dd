#include "platform/core/error.h"
#include "platform/core/text.h"
#include "platform/loader/embed.h"
#include "platform/tree/tree.h"
#include "platform/tree/xml.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <unistd.h>

namespace {
class Description : public testing::Test
{
protected:
    std::string file = "/tmp/quirn-description-" + std::to_string(getpid()) + ".xml";
    void TearDown() override { std::filesystem::remove(file); }

    IPropertyTree *compile(const std::string &text)
    {
        std::ofstream(file) << text;
        return compileQueryDescription(file.c_str(), "q");
    }
    /// Without the name of the file.
    std::string failure(const std::string &text)
    {
        try {
            Owned<IPropertyTree> tree(compile(text));
        } catch (IException *e) {
            Owned<IException> error(e);
            StringBuffer message;
            e->errorMessage(message);
            EXPECT_EQ(std::string(message.text()).substr(0, file.size()), file);
            return message.text() + file.size() + 1;
        }
        return "";
    }
};

std::string inSubgraph(const std::string &activities)
{
    return "<Query>\n<Graph name='g'>\n<Subgraph id='1'>\n" + activities + "</Subgraph></Graph></Query>";
}
} // namespace

TEST_F(Description, BecomesTheTreeThatTheEngineLoads)
{
    Owned<IPropertyTree> workunit(compile(R"(
<Query>
 <Option name="timeLimit" value="5000"/>
 <Result seq="0" name="People"/>
 <Application name="LibraryModule" interfaceHash="3"/>
 <Workflow><Item wfid="1"/></Workflow>
 <Graph name="g" wfid="2" sequential="true">
  <Subgraph id="1">
   <Activity id="2" kind="indexread" _fileName="people.idx" label="for people"/>
   <Activity id="3" kind="split" in="2"><hint name="h" value="v"/></Activity>
   <Activity id="4" kind="funnel" in="3:1, 3:0" after="7"/>
   <ChildQuery id="20" of="3"><Activity id="21" kind="5"/><Activity id="22" kind="filter" in="21"/></ChildQuery>
  </Subgraph>
  <Subgraph id="6"><Activity id="7" kind="simpleaction"/><Activity id="8" kind="ifaction" after="9:2"/>
   <Activity id="9" kind="simpleaction"/></Subgraph>
 </Graph>
 <Graph name="final"><graph wfid="9"><node id="5"/></graph></Graph>
</Query>)"));
    struct
    {
        const char *path;
        const char *expected;
    } cases[] = {
        {"@library", "libq.so"},
        {"@codeVersion", "655"},
        {"Options/Option[@name='timeLimit']/@value", "5000"},
        {"Results/Result/@name", "People"},
        {"Application/@interfaceHash", "3"},
        {"Workflow/Item/@wfid", "1"},
        {"Graphs/Graph[@name='final']/graph/@wfid", "9"},
        {"Graphs/Graph[@name='g']/graph/@wfid", "2"},
        {"Graphs/Graph[@name='g']/graph/@sequential", "true"},
        {"Graphs/Graph[@name='g']/graph/node[@id='1']/att/graph/node[@id='2']/att[@name='_kind']/@value", "77"},
        {"//node[@id='2']/att[@name='_fileName']/@value", "people.idx"},
        {"//node[@id='2']/att[@name='label']/@value", nullptr},
        {"//node[@id='3']/hint/@value", "v"},
        {"//edge[@source='3'][@id='3_1']/att[@name='_targetIndex']/@value", "0"},
        {"//edge[@source='3'][@id='3_0']/att[@name='_targetIndex']/@value", "1"},
        {"//edge[@source='3'][@id='3_1']/att[@name='_sourceIndex']/@value", "1"},
        {"//node[@id='20']/att[@name='_kind']/@value", "1"},
        {"//node[@id='20']/att[@name='_parentActivity']/@value", "3"},
        {"//node[@id='20']/att/graph/edge/@target", "22"},
        {"Graphs/Graph[1]/graph/edge[@id='7_0']/att[@name='_targetActivity']/@value", "4"},
        {"Graphs/Graph[1]/graph/edge[@id='7_0']/att[@name='_when']/@value", "0"},
        {"Graphs/Graph[1]/graph/edge[@id='9_0']/att[@name='_when']/@value", "2"},
    };
    for (const auto &c : cases)
        EXPECT_STREQ(workunit->queryText(c.path), c.expected) << c.path;
}

TEST_F(Description, WhatFollowsFromThePlaceNeedsNoAttribute)
{
    Owned<IPropertyTree> workunit(compile(inSubgraph(R"(
        <Activity id="2" kind="looprow"/>
        <ChildQuery id="20" of="2"><Activity id="21" kind="localresultread"/>
         <Activity id="22" kind="localresultwrite" in="21" _graphId="9"/></ChildQuery>
        <Activity id="3" kind="librarycall" libname="other"/>
        <Activity id="4" kind="merge" in="3:1"/>
        <Activity id="5" kind="simpleaction"/>
        <Activity id="6" kind="when_dataset" in="2" after="5:success"/>)")));
    struct
    {
        const char *path;
        const char *expected;
    } cases[] = {
        {"//node[@id='2']/att[@name='_loopid']/@value", "20"},
        {"//node[@id='21']/att[@name='_graphId']/@value", "20"},
        {"//node[@id='22']/att[@name='_graphId']/@value", "9"},
        {"//node[@id='3']/att[@name='_outputUsed'][2]/@value", "1"},
        {"//node[@id='5']/att[@name='_internal']/@value", "1"},
        {"//node[@id='5']/att[@name='_globalUsageCount']/@value", "1"},
        {"//edge[@id='5_0']/att[@name='_when']/@value", "-1"},
    };
    for (const auto &c : cases)
        EXPECT_STREQ(workunit->queryText(c.path), c.expected) << c.path;
}

TEST_F(Description, MistakesAreToldWithTheirLine)
{
    struct
    {
        std::string text;
        const char *expected;
    } cases[] = {
        {inSubgraph("<Activity id='2' kind='nonsense'/>"), "4: unknown kind \"nonsense\""},
        {inSubgraph("<Activity id='2'/>"), "4: unknown kind \"\""},
        {inSubgraph("<Activity id='2' kind='9999'/>"), "4: unknown kind \"9999\""},
        {inSubgraph("<Activity id='2' kind='sort'/>\n<Activity id='2' kind='sort'/>"), "5: id 2 is used twice"},
        {inSubgraph("<Activity id='0' kind='sort'/>"), "4: an id has to be a number from 1"},
        {inSubgraph("<Activity id='2' kind='sort' in='3'/>"),
         "4: it reads activity 3, which is not in the same graph or child query. List such a step there, too"},
        {inSubgraph("<Activity id='2' kind='sort' after='3'/>"), "4: no activity 3"},
        {inSubgraph("<Activity id='2' kind='sort'/>\n\n<Activity id='3' kind='merge' in='2,,2'/>"),
         "6: input 1 is missing"},
        {inSubgraph("<Activity id='2' kind='sort' in='x'/>"), "4: \"x\" is not a number"},
        {inSubgraph("<ChildQuery id='2' of='3'/>"), "4: no activity 3 next to it"},
        {inSubgraph("<Activity id='2' kind='workunitwrite' in='3'/><Activity id='3' kind='sort' after='2'/>"),
         "2: activity 2 depends on itself"},
        {inSubgraph("<Activity id='2' kind='sort'/>\n<Activity id='3' kind='workunitwrite' after='2'/>"),
         "5: it cannot run after the sort 2 (line 4), which returns rows. Name the step that writes them"},
        {inSubgraph(
             "<Activity id='2' kind='simpleaction'/>\n<Activity id='3' kind='workunitwrite' after='2:success'/>"),
         "5: a workunitwrite cannot wait for \"success\". Leave this out, or add a when_dataset"},
        {inSubgraph("<Activity id='2' kind='sort' inn='3'/>"), "4: unknown attribute \"inn\""},
        {inSubgraph("<Activity id='2' kind='hashaggregate' grouped='ture'/>"), "4: grouped has to be true or false"},
        {inSubgraph(
             "<Activity id='2' kind='split'/>\n<Activity id='3' kind='sort' in='2'/>\n<Activity id='4' kind='sort' "
             "in='2'/>"),
         "6: output 0 of 2 (line 4) is read twice: the next free output is \"2:1\""},
        {inSubgraph("<Activity id='2' kind='sort'/>\n<Activity id='3' kind='merge' in='2,2'/>"),
         "5: output 0 of 2 (line 4) is read twice: put a Split after it"},
        {inSubgraph("<Activity id='2' kind='loopcount'/>"),
         "4: a loop needs a body: add a ChildQuery of=\"2\" next to it"},
        {"<Query>\n<Grahp/></Query>", "2: unknown element \"Grahp\""},
        {"<Query>\n<Option naem='timeLimit' value='1'/></Query>", "2: unknown attribute \"naem\""},
        {"<Query>\n<Option name='timeLimit'>100</Option></Query>", "2: an Option needs the attributes name and value"},
        {"<Query>\n<Workflow><Item wfid='1' mode='often'/></Workflow></Query>",
         "2: Workflow item 1 has the unknown mode \"often\""},
        {"<Query><Workflow>\n<item wfid='1'/></Workflow></Query>", "2: unknown element \"item\""},
        {"<Query><Workflow>\n<Item wfid='1' moed='once'/></Workflow></Query>", "2: unknown attribute \"moed\""},
        {"<Query><Workflow>\n<Item wfid='1' mode='Once'/></Workflow></Query>",
         "2: write the mode \"Once\" in small letters"},
        {"<Query><Workflow>\n<Item wfid='1' retries='two'/></Workflow></Query>",
         "2: retries should be a whole number, not \"two\""},
        {"<Query><Workflow><Item wfid='1'>\n<Child wfid='-2'/></Item></Workflow></Query>",
         "2: wfid should be 0 or more, not \"-2\""},
        {"<Other/>", "1: the outermost element has to be Query"},
    };
    for (const auto &c : cases)
        EXPECT_EQ(failure(c.text), c.expected) << c.text;
    EXPECT_EQ(failure("<Query>\n\n<a></Query>").substr(0, 2), "3:");
}
