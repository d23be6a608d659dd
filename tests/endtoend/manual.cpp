// The examples of docs/queries.md and docs/recipes.md answer as their readers expect.

#include "tests/endtoend/node.h"

#include <chrono>
#include <regex>
#include <thread>

using namespace std::string_literals;

class ManualTest : public NodeTest
{
protected:
    void SetUp() override
    {
        NodeTest::SetUp();
        std::vector<std::string> publishing{"--config=node.yaml"};
        for (const char *query : {"parameters", "visits", "branches", "divisors", "collatz", "titlecase", "badges",
                                  "squares", "shelf", "parts", "customers"})
            publishing.push_back(copyLibrary(query));
        std::string output;
        ASSERT_EQ(run("quirnpublish", publishing, &output), 0) << output;
    }
};

TEST_F(ManualTest, ExamplesAnswer)
{
    const char *const people = R"([{"name": "Ada", "age": 36}, {"name": "Tim", "age": 7}])";
    struct
    {
        std::string query, parameters, result;
    } cases[] = {
        {"parameters", R"("word": "Hello", "loud": true, "price": 2.5, "minAge": 18, "people": )"s + people,
         R"("Greetings": {"Row": [{"text": "Hello Ada!","price": 3.75}]})"},
        {"parameters", R"("word": "Hi", "people": {"Row": )"s + people + "}",
         R"("Greetings": {"Row": [{"text": "Hi Ada.","price": 0},{"text": "Hi Tim.","price": 0}]})"},
        {"parameters", R"("people": [])", R"("Greetings": {"Row": []})"},
        {"visits",
         R"("visits": [{"shop": "a", "day": "Mo", "people": "10"}, {"shop": "a", "day": "Mo", "people": "5"},
            {"shop": "a", "day": "Mo"}, {"shop": "a", "day": "Tu", "people": "7"}, {"shop": "b", "day": "Tu", "people": 0}],
            "shops": [{"id": "a", "name": "Sweets", "floor": 0}])",
         R"({"shop": "a","name": "Sweets","floor": "0","day": "Mo","most": 10,"mean": 7.5},)"
         R"({"shop": "b","day": "Tu","most": 0,"mean": 0})"},
        {"shelf", R"("by": "price", "limit": 1, "offset": 1, "articles": [{"name": "Tea", "cents": 200},
            {"name": "Salt", "cents": 90}, {"name": "Bread", "cents": 300}])",
         R"("Articles": {"Row": [{"name": "Tea","cents": 200}]})"},
        {"branches", "", R"("Numbers": {"Row": [{"n": 0},{"n": 2},{"n": 4},{"n": 1},{"n": 3},{"n": 5}]})"},
        {"divisors", "",
         R"("Numbers": {"Row": [{"n": 10,"divisors": {"Row": [{"n": 1},{"n": 2},{"n": 5},{"n": 10}]}},)"
         R"({"n": 11,"divisors": {"Row": [{"n": 1},{"n": 11}]}},{"n": 12,"divisors": {"Row": )"
         R"([{"n": 1},{"n": 2},{"n": 3},{"n": 4},{"n": 6},{"n": 12}]}}]})"},
        {"collatz", "", R"({"start": 7,"n": 1,"steps": 16})"},
        {"parts",
         R"("of": "bicycle", "relations": [{"whole": "bicycle", "part": "wheel"}, {"whole": "wheel", "part": "tyre"},
            {"whole": "wheel", "part": "spoke"}, {"whole": "tyre", "part": "bicycle"}])",
         R"([{"name": "bicycle","steps": 0},{"name": "wheel","steps": 1},{"name": "spoke","steps": 2},)"
         R"({"name": "tyre","steps": 2}])"},
        {"badges", R"("names": [{"text": "ada"}, {"text": "tim"}])",
         R"("Badges": {"Row": [{"text": "Ada"},{"text": "Tim"}]})"},
        {"squares", R"("n": 12)", R"("Square": {"Row": [{"n": 12,"square": 144}]})"},
        {"titlecase", "", "This query is a library: only other queries can call it"},
        {"parameters", R"("word": {})", "word has to be a single value"},
        {"parameters", R"("people": [{"name": "Ada"}, {"name": {}}])", "name has to be a single value"},
        {"badges", R"("names": "ada")", "names is a dataset: send a list of objects by POST, [{...}]"},
        {"badges", R"("names": [["ada"], ["tim"]])", "names is a dataset: send a list of objects by POST, [{...}]"},
        {"badges", R"("names": [{"text": "ada"}, null])",
         "names: it is a dataset, but one of its values is not a row: send a list of objects, [{...}]"},
        {"badges", R"("names": [{"txet": "ada"}, {}, {"txet": "tim"}])",
         R"(names: the query knows no field of these rows, such as \"txet\")"},
        {"customers", R"("customers": [{"email": "a", "orders": [{"itm": "Tea"}]}])",
         R"(customers: the query knows no field of these rows, such as \"orders/itm\")"},
        {"customers",
         R"("customers": [{"orders": [{"id": 1}]}, {"orders": []}, {"orders": [{"id": 2, "item": "Tea"}]}])",
         R"("Row": [{"item": "Tea"}])"},
        {"parameters", R"("word": "Hi", "people": [{"id": 5}, {"id": 6, "name": "Tim"}])",
         R"("Row": [{"text": "Hi .","price": 0},{"text": "Hi Tim.","price": 0}])"},
        {"parameters", R"("word": "Hi", "people": [{"id": 6}])", R"("Row": [{"text": "Hi .","price": 0}])"},
        {"parameters", R"("word": "Hi", "people": [{"id": 5}, {"id": 6}])", "the query knows no field of these rows"},
        {"badges", R"("names": [{"text": "ada"}], "other": 1, "Names": [{"text": "tim"}])",
         "the list Names is given twice"},
        {"squares", R"("n": 12, "@timeLimt": 100)", "There is no option timeLimt; did you mean timeLimit?"},
        {"squares", R"("n": 12, "@timeLimit": "5s")", "The option @timeLimit should be a whole number, not '5s'"},
        {"squares", R"("n": 12, "@timeLimit": 1500.0)", R"("Square": {"Row": [{"n": 12,"square": 144}]})"},
        {"squares", R"("n": 12, "@version": 1)", "There is no option version"},
        {"parameters", R"("minAeg": 18, "WORD": "Hi", "people": [])", R"("Greetings": {"Row": []})"},
        {"parameters", R"("minAeg": 18, "people": [])", R"("Greetings": {"Row": []})"},
        {"squares", R"("n": 12, "unused": [null, {}, 1])", R"("Square": {"Row": [{"n": 12,"square": 144}]})"},
    };
    HttpClient client(port);
    for (int i = 0; i < 3000 && client.get("examples/squares/json").status == 404; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    for (auto &one : cases) {
        const std::string request = "{\"" + one.query + "\": {" + one.parameters + "}}";
        const Reply reply = client.post("examples", "application/json", request);
        EXPECT_NE(reply.body.find(one.result), reply.body.npos) << request << "\n" << reply.body;
    }
    const std::pair<const char *, const char *> attributes[] = {
        {"<squares id='_0' version='1'><n>12</n></squares>", "<square>144</square>"},
        {"<squares n='_0'><n>12</n></squares>", "<square>144</square>"}, // some SOAP toolkits number the elements
        {"<squares n='12'/>", "the parameter n has to be an element, not an attribute"}};
    for (const auto &[request, result] : attributes)
        EXPECT_THAT(client.post("examples", "text/xml", request).body, testing::HasSubstr(result));
    EXPECT_THAT(client.post("examples", "application/json", R"({"squares": {"n": 12}, "@timeLimt": 100})").body,
                testing::HasSubstr("did you mean timeLimit?"));

    std::string log, unread;
    for (int i = 0; i < 3000 && log.find("parameter unused") == log.npos; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        log = readFile(directory + "/node.log");
    }
    const std::regex telling("No step has read the parameter (.*)");
    for (std::sregex_iterator found(log.begin(), log.end(), telling), end; found != end; ++found)
        unread += found->str(1) + "; ";
    EXPECT_EQ(unread, "minAeg; did you mean minAge?; unused; ");
}
