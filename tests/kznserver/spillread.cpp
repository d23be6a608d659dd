/*
 * Runs two activities on rows given as text: one reads spilled rows back under a filter and
 * limits, the other parses XML held in a row. The first test builds a graph of table, spill read
 * and result for each case, so that the helper's choices decide what gets through. The second
 * turns the selected elements into ids, where an id of 0 stands for a row to drop.
 */
#include "platform/runtime/activities/disk.h"
#include "platform/runtime/activities/result.h"
#include "platform/runtime/rowbuilder.h"
#include "tests/kit/graph.h"

#include <cstring>
#include <gtest/gtest.h>

namespace {

constexpr char spilledLayout[] = "unsigned4 id";

unsigned idOf(const void *row)
{
    // Copies the bytes, because a row need not be aligned for a uint32_t.
    uint32_t id;
    memcpy(&id, row, sizeof(id));
    return id;
}

struct SpillRead : CVundArgOf<IHVundDiskReadArg>
{
    SpillRead(uint64_t choose, uint64_t limit, bool odd)
        : CVundArgOf(Owned<IOutputMetaData>(createRecordMeta(spilledLayout, true))), choose(choose), limit(limit),
          odd(odd)
    {
    }
    bool needTransform() override { return odd; }
    // Counts only if needTransform() returns true: the first case below keeps its 2 although this
    // would reject it.
    bool canMatch(const void *row) override { return idOf(row) % 2; }
    uint64_t getChooseNLimit() override { return choose; }
    uint64_t getRowLimit() override { return limit; }
    const uint64_t choose, limit;
    const bool odd;
};

struct XmlParse : CVundArgOf<IHVundXmlParseArg>
{
    XmlParse() : CVundArgOf(Owned<IOutputMetaData>(createRecordMeta(spilledLayout, true))) {}
    char *getIteratorPath() override { return rtlCopyText("/a/b"); }
    bool mustFreeSearchText() override { return true; }
    void getSearchText(size32_t &length, char *&text, const void *row) override
    {
        // A string field begins with its length in four bytes, which idOf() reads, and the
        // characters follow.
        length = idOf(row);
        // The copy is the engine's to free, as mustFreeSearchText() tells it.
        text = strndup(static_cast<const char *>(row) + 4, length);
    }
    size32_t transform(ARowBuilder &out, const void *, IColumnProvider *element) override
    {
        std::string_view text;
        const uint32_t id = element->queryText("", text) ? uint32_t(text[0] - '0') : 0;
        memcpy(out.row(), &id, sizeof(id));
        // Size 0 drops the row, so <b>0</b> leaves no trace, and neither does an element without
        // text.
        return id ? sizeof(id) : 0;
    }
};

} // namespace

TEST(SpillRead, FiltersAndLimits)
{
    // Choosing ends the output quietly and counts across groups, while passing the row limit is an
    // error. The limit counts rows after the filter: of "1; 2 | 3" two are odd, so 2 suffices and
    // 1 fails.
    const struct
    {
        uint64_t choose, limit;
        bool odd;
        const char *rows, *expected;
    } cases[] = {{NoChooseLimit, NoLimit64, false, "1; 2 | 3", "1; 2 | 3"},
                 {0, NoLimit64, false, "1 | 2", ""},
                 {2, NoLimit64, false, "1; 2; 3 | 4", "1; 2"},
                 {NoChooseLimit, NoLimit64, true, "1; 2 | 4; 6 | 3", "1 | 3"},
                 {NoChooseLimit, 2, true, "1; 2 | 3", "1 | 3"},
                 {NoChooseLimit, 1, true, "1; 2 | 3", "ERROR 3108: Row limit exceeded"}};
    for (auto &[choose, limit, odd, rows, expected] : cases) {
        SCOPED_TRACE(expected);
        TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='spillread' in='1'/>"
                        "<Activity id='3' kind='workunitwrite' in='2'/>");
        // The values are captured under new names, since C++17 does not let a lambda capture
        // structured bindings.
        graph.rows(1, spilledLayout, rows).helper(2, [c = choose, l = limit, o = odd] {
            return new SpillRead(c, l, o);
        });
        EXPECT_EQ(graph.run(), expected);
    }
}

TEST(XmlParse, GivesARowForEachSelectedElement)
{
    // <a/> has no element b, so its group vanishes and "1; 2" is followed directly by the group of
    // 3.
    EXPECT_EQ(runActivity(VAKxmlparse, [] { return new XmlParse; },
                          {{"string text", "<a><b>1</b><b>0</b><b>2</b></a> | <a/> | <a><b>3</b></a>"}}),
              "1; 2 | 3");
}
