#include "kzn/kznplan/formats.h"
#include "kzn/kzn/errors.h"
#include "kzn/kznplan/librarycall.h"
#include "kzn/kznplan/serverfactory.h"
#include "platform/runtime/activities/framework.h"
#include "platform/runtime/rawrows.h"
#include "platform/runtime/steperror.h"

#include <set>

Linked<IOutputMetaData> getOutputFormat(const IQuirnServerActivityFactory &activity, unsigned output)
{
    auto *call = dynamic_cast<const ILibraryCallFactory *>(&activity);
    if (!call)
        return Linked<IOutputMetaData>(activity.queryOutputMeta());
    Owned<IHVundArg> helper(&activity.getHelper());
    auto &outputs = helperAs<IHVundLibraryCallArg>(*helper, activity.queryId(), activity.getKind());
    return Linked<IOutputMetaData>(outputs.queryOutputMeta(call->queryCall().outputs.item(output)));
}

RowFormats getInputFormats(const ActivityArray &graph, const IQuirnServerActivityFactory &activity)
{
    RowFormats formats;
    for (unsigned input = 0, output = 0; input < activity.numInputs(); ++input)
        if (const unsigned source = activity.getInput(input, output); source != NotFound)
            formats.push_back(getOutputFormat(graph.serverItem(source), output));
    return formats;
}

bool isMisread(IOutputMetaData *given, IOutputMetaData *read)
{
    if (!given || !read)
        return false;
    if (given->queryTypeInfo() && read->queryTypeInfo())
        return !rtlSameRows(given, read);
    return given->getFixedSize() != read->getFixedSize();
}

const char *describeFormat(IOutputMetaData *format)
{
    const char *layout = rtlLayoutText(format);
    return layout ? layout : "a single number";
}

namespace {

class CallFormats
{
public:
    CallFormats(const IQuirnServerActivityFactory &call, const RowFormats &inputs)
        : call(call), extra(dynamic_cast<const ILibraryCallFactory &>(call).queryCall()), inputs(inputs)
    {
    }

    void checkReader(unsigned input, IOutputMetaData *read) const
    {
        if (input < inputs.size() && isMisread(inputs[input].get(), read))
            refuse("gives", inputs[input].get(), "input", input, "reads", read);
    }
    void checkWriter(unsigned result, IOutputMetaData *given) const
    {
        const unsigned output = result - unsigned(inputs.size()), position = extra.outputs.find(output);
        if (position == NotFound)
            return;
        Linked<IOutputMetaData> read = getOutputFormat(call, position);
        if (isMisread(given, read.get()))
            refuse("reads", read.get(), "output", output, "gives", given);
    }

    /// Refuses a call that lacks an input, or reads an output that does not exist.
    void checkEnds(const std::set<unsigned> &read, const std::set<unsigned> &written) const
    {
        const auto numInputs = unsigned(inputs.size());
        StringBuffer name;
        for (unsigned input : read)
            if (input >= numInputs && !written.count(input))
                throwForStep(call.queryId(),
                             makeErrorf(errorLibrary, "Activity %s has %u inputs, but %s also reads the input %u",
                                        call.describe(name).text(), numInputs, queryCalled(), input));
        for (unsigned output : extra.outputs)
            if (!written.count(numInputs + output))
                throwForStep(
                    call.queryId(),
                    makeErrorf(
                        errorLibrary,
                        "Activity %s reads the output %u of %s, which has none with this number. After %u inputs, it "
                        "would be GraphOutput(..., %u)",
                        call.describe(name).text(), output, queryCalled(), numInputs, numInputs + output));
    }

private:
    const char *queryCalled() const { return (extra.embedded ? extra.embeddedGraphName : extra.libraryName).get(); }
    [[noreturn]] void refuse(const char *does, IOutputMetaData *own, const char *end, unsigned number,
                             const char *calledDoes, IOutputMetaData *ofCalled) const
    {
        StringBuffer name;
        throwForStep(call.queryId(), makeErrorf(errorLibrary, "Activity %s %s \"%s\" as %s %u of %s, which %s \"%s\"",
                                                call.describe(name).text(), does, describeFormat(own), end, number,
                                                queryCalled(), calledDoes, describeFormat(ofCalled)));
    }

    const IQuirnServerActivityFactory &call;
    const LibraryCallFactoryExtra &extra;
    const RowFormats &inputs;
};

} // namespace

void checkCallFormats(const IQuirnServerActivityFactory &call, const RowFormats &inputs, const ActivityArray &called)
{
    const CallFormats formats(call, inputs);
    std::set<unsigned> read, written;
    for (unsigned i = 0; i < called.ordinality(); ++i) {
        const IQuirnServerActivityFactory &activity = called.serverItem(i);
        Owned<IHVundArg> helper(&activity.getHelper());
        if (auto *reader = dynamic_cast<IHVundLocalResultReadArg *>(helper.get()))
            formats.checkReader(*read.insert(reader->querySequence()).first, activity.queryOutputMeta());
        else if (auto *writer = dynamic_cast<IHVundLocalResultWriteArg *>(helper.get()))
            formats.checkWriter(*written.insert(writer->querySequence()).first, activity.queryOutputMeta());
        else if (auto *dictionary = dynamic_cast<IHVundDictionaryResultWriteArg *>(helper.get()))
            written.insert(dictionary->querySequence());
    }
    formats.checkEnds(read, written);
}
