#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/remoteindex.h"
#include "platform/runtime/rowbuilder.h"

namespace {

/// Returns any number of rows for each key row.
class CQuirnServerIndexNormalizeActivity : public CQuirnServerIndexReadBaseActivity<IHVundIndexNormalizeArg>
{
public:
    using CQuirnServerIndexReadBaseActivity::CQuirnServerIndexReadBaseActivity;

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        CQuirnServerIndexReadBaseActivity::doStart(parentExtractSize, parentExtract, paused);
        rowLimit = readHelper.getRowLimit();
        chooseNLimit = readHelper.getChooseNLimit();
        keyedLimit = keyedLimitOf(readHelper);
        made = 0;
        processAllKeys(rowLimit, noRowLimit, chooseNLimit); // one key may give any number of rows
    }
    bool processSingleKey(Owned<IKeyManager> keys, bool) override
    {
        TransformCallbackAssociation association(callback, keys.get(), this);
        Owned<CRowArrayMessageResult> result(new CRowArrayMessageResult);
        while (!isEnough() && keys->nextMatch()) {
            if (isCheckedAt(keysRead))
                checkAbort();
            if (++keysRead > keyedLimit)
                endAtLimit(true);
            wrapped([&] { addChildren(keys->queryRow(), *result); });
            callback.finishedRow();
        }
        remote.injectResult(std::move(result));
        return !isEnough();
    }

private:
    /// This also ends the reading if the adaptor is going to reach the limit.
    bool isEnough() const { return made >= chooseNLimit || made > rowLimit; }
    void addChildren(const byte *keyRow, CRowArrayMessageResult &result)
    {
        for (bool more = readHelper.first(keyRow); more && !isEnough(); more = readHelper.next()) {
            RtlDynamicRowBuilder builder(rowAllocator.get());
            if (const size32_t size = readHelper.transform(builder)) {
                ++accepted;
                ++made;
                result.append(builder.finish(size));
            } else {
                ++rejected;
            }
        }
    }

    uint64_t rowLimit = NoLimit64, chooseNLimit = NoChooseLimit;
    // Number of rows from keys that are read in this process; `accepted` also includes parts that agents read.
    uint64_t made = 0;
};

} // namespace

ServerActivityCreator *const createQuirnServerIndexNormalizeActivityFactory =
    createFactory<SimpleServerIndexFactory<CQuirnServerIndexNormalizeActivity>>;
