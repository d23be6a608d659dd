#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/multiinput.h"
#include "platform/runtime/activities/framework.h"

// RANGE: offers some of its inputs to an activity that reads several. The query selects them at each start.

namespace {

/// Returns the numbers of the selected inputs, which begin at 1.
std::vector<unsigned> getSelection(IHVundNWayInputArg &helper, unsigned numInputs)
{
    VundNumberList list;
    helper.getSelection(list);
    RtlText numbers(static_cast<char *>(list.numbers));
    std::vector<unsigned> selection;
    if (list.isAll) {
        for (unsigned i = 1; i <= numInputs; ++i)
            selection.push_back(i);
        return selection;
    }
    selection.resize(list.length / sizeof(unsigned));
    if (!selection.empty())
        memcpy(selection.data(), numbers.get(), selection.size() * sizeof(unsigned));
    for (auto each = selection.begin(); each != selection.end(); ++each) {
        if (std::find(each + 1, selection.end(), *each) != selection.end())
            throwError(errorSelection, "Selection list for nway input can not contain duplicates");
        if (*each == 0 || *each > numInputs)
            throwErrorf(errorSelection, "Index %u in RANGE selection list is out of range", *each);
    }
    return selection;
}

class CQuirnServerNWayInputActivity : public CQuirnServerNWayInputBaseActivity
{
public:
    using CQuirnServerNWayInputBaseActivity::CQuirnServerNWayInputBaseActivity;

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        CQuirnServerNWayInputBaseActivity::doStart(parentExtractSize, parentExtract, paused);
        selected.clear();
        std::vector<bool> isSelected(numInputs());
        for (unsigned number : getSelection(helper, numInputs())) {
            const Input &each = inputs[number - 1];
            selected.push_back({each.input, each.stream, each.junction.get()});
            isSelected[number - 1] = true;
        }
        // Stop the other inputs, so that a splitter does not keep rows for them.
        for (unsigned i = 0; i < numInputs(); ++i)
            if (!isSelected[i])
                safeStop(inputs[i].stream);
        CQuirnServerActivity::stop(); // only this activity ends; the inputs belong to the consumer now
    }

private:
    IHVundNWayInputArg &helper = helperOf<IHVundNWayInputArg>();
};

} // namespace

ServerActivityCreator *const createQuirnServerNWayInputActivityFactory =
    createFactory<SimpleMultiInputFactory<CQuirnServerNWayInputActivity>>;
