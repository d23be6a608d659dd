#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/multiinput.h"
#include "platform/rowmem/row.h"

// NONEMPTY: returns the rows of the first input that has any. The inputs after it never run.

namespace {

class CQuirnServerNonEmptyActivity : public CQuirnServerMultiInputBaseActivity
{
public:
    using CQuirnServerMultiInputBaseActivity::CQuirnServerMultiInputBaseActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (!std::exchange(foundInput, true))
            return counted(findInput());
        return counted(selectedStream ? selectedStream->nextRow() : nullptr);
    }
    void reset() override
    {
        CQuirnServerMultiInputBaseActivity::reset();
        selectedStream = nullptr;
        foundInput = false;
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        CQuirnServerMultiInputBaseActivity::doStart(parentExtractSize, parentExtract, paused);
        savedParentExtractSize = parentExtractSize;
        savedParentExtract = parentExtract;
    }

private:
    /// Finds the first input with rows, and returns its first row.
    const void *findInput()
    {
        for (unsigned i = 0; i < numInputs(); ++i) {
            inputs[i].input->start(savedParentExtractSize, savedParentExtract, false);
            startJunction(inputs[i].junction.get());
            quirnmem::OwnedRow row(inputs[i].stream->nextRow());
            if (!row) {
                inputs[i].stream->stop();
                continue;
            }
            selectedStream = inputs[i].stream;
            while (++i < numInputs())
                safeStop(inputs[i].stream);
            return row.detach();
        }
        return nullptr;
    }

    IEngineRowStream *selectedStream = nullptr; // borrowed; null if no input had rows
    bool foundInput = false;                    // findInput was called
    unsigned savedParentExtractSize = 0;
    const byte *savedParentExtract = nullptr; // owned by the caller, and valid until the activity stops
};

} // namespace

ServerActivityCreator *const createQuirnServerNonEmptyActivityFactory =
    createFactory<SimpleMultiInputFactory<CQuirnServerNonEmptyActivity>>;
