// Answers with the values that it is asked with: one of each type, a set and a dataset. "runs" is shared by all
// requests.
#include <querylib.h>

#include <atomic>

static const RowFormat person("unsigned4 id; string name");
static const RowFormat tag("string text");

constexpr unsigned stored = unsigned(ResultSequenceStored);
constexpr unsigned once = unsigned(ResultSequenceOnce);

struct People : CVundArgOf<IHVundWorkunitReadArg>
{
    People() : CVundArgOf(person) {}
    const char *queryName() override { return "people"; }
    int querySequence() override { return ResultSequenceStored; }
};

struct Values : CInterfaceOf<IOxtProcess>
{
    void perform(IGlobalCodeContext *ctx, unsigned wfid) override
    {
        static std::atomic<int> runs;
        ICodeContext &values = *ctx->queryCodeContext();
        if (wfid == 2) {
            values.setResultInt("runs", once, ++runs, 8);
            return;
        }
        answerScalars(values);
        answerSet(values);
        values.setResultInt("runs", 9, values.getResultInt("runs", once), 8);
        if (ctx->isResult("people", stored))
            values.executeGraph("graph1", false, 0, nullptr);
    }

private:
    static void answerScalars(ICodeContext &values)
    {
        values.setResultBool("yes", 0, values.getResultBool("yes", stored));
        values.setResultInt("int", 1, values.getResultInt("int", stored), 8);
        values.setResultUInt("uint", 2, uint64_t(values.getResultInt("uint", stored)), 8);
        values.setResultReal("real", 3, values.getResultReal("real", stored));
        std::string text = requestText(&values, "string");
        values.setResultString("string", 4, int(text.size()), text.data());

        unsigned length;
        UChar *wide;
        values.getResultUnicode(length, wide, "unicode", stored);
        values.setResultUnicode("unicode", 5, int(length), wide);
        free(wide);
        void *data;
        values.getResultData(length, data, "data", stored);
        values.setResultData("data", 6, int(length), data);
        free(data);
        byte decimal[5];
        values.getResultDecimal(sizeof(decimal), 2, true, decimal, "decimal", stored);
        values.setResultDecimal("decimal", 7, sizeof(decimal), 2, true, decimal);
    }
    static void answerSet(ICodeContext &values)
    {
        static const Owned<ISetToXmlTransformer> tags(createSetTransformer("string"));
        bool isAll;
        unsigned length;
        void *data;
        values.getResultSet(isAll, length, data, "set", stored, queryXmlTransformer(tag), nullptr);
        values.setResultSet("set", 8, isAll, length, data, tags.get());
        free(data);
    }
};

QUIRN_HELPER(2, People)
QUIRN_RESULT(3, 10, "People", person)
QUIRN_EXPORT IOxtProcess *createProcess() { return new Values; }
