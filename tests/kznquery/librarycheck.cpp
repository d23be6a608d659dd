// What quirncheck and quirnpublish refuse.
#include "launcher/checklibrary.h"
#include "tests/kznquery/library.h"

namespace {

IOutputMetaData *metaOf(bool isOther)
{
    static const Owned<IOutputMetaData> one(createRecordMeta("unsigned4 id")), other(createRecordMeta("string id"));
    return isOther ? other.get() : one.get();
}

template <class Arg, bool isOther = false> IHVundArg *make() { return new CVundArgOf<Arg>(metaOf(isOther)); }

template <unsigned number> struct Result : CVundArgOf<IHVundWorkUnitWriteArg>
{
    Result() : CVundArgOf(metaOf(false)) {}
    int getSequence() override { return number; }
    const char *queryName() override { return number == 2 ? "Rows" : "rows"; }
};
template <unsigned number> IHVundArg *makeResult() { return new Result<number>; }

} // namespace

TEST(LibraryCheck, TellsWhatDoesNotFit)
{
    struct
    {
        HelperFactory filter, first, second;
        const char *error;
    } cases[] = {
        {make<IHVundFilterArg>, makeResult<0>, makeResult<2>, ""},
        {make<IHVundSplitArg>, makeResult<0>, makeResult<2>, "1413: Activity 3: its helper is not one for filter"},
        {make<IHVundFilterArg, true>, makeResult<0>, makeResult<2>,
         "1413: Activity 3 has rows of \"string id\", but gets \"unsigned4 id\" from 2"},
        {make<IHVundFilterArg>, makeResult<0>, makeResult<0>, "1413: Activity 5: another result has the number 0"},
        {make<IHVundFilterArg>, makeResult<0>, makeResult<1>, "1413: Activity 5: another result has the name rows"},
        {make<IHVundFilterArg>, makeResult<0>, nullptr,
         "1413: Activity 5 (workunitwrite) has no helper: add QUIRN_HELPER(5, ...)"},
    };
    for (auto &one : cases) {
        TestLibrary library("libcheck.so", R"(<Graph name="graph1"><Subgraph id="1">
            <Activity id="2" kind="split"/><Activity id="3" kind="filter" in="2:0"/>
            <Activity id="4" kind="workunitwrite" in="3"/><Activity id="5" kind="workunitwrite" in="2:1"/>
            </Subgraph></Graph>)");
        library.helper(2, make<IHVundSplitArg>).helper(3, one.filter).helper(4, one.first);
        if (one.second)
            library.helper(5, one.second);
        EXPECT_EQ(errorOf([&] {
                      Owned<IQueryDll> dll(library.load());
                      Owned<IWorkUnitGraph> graph(dll->queryWorkUnit()->getGraph(0, GraphTypeActivities));
                      LibraryCheck(*dll).checkGraph(*Owned<IPropertyTree>(graph->getTree(false)));
                  }),
                  one.error);
    }
}
