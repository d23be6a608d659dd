#pragma once

#include "kzn/kznactivities/factory.h"
#include "kzn/kznfile/indexmanager.h"
#include "kzn/kznfile/textplace.h"
#include "kzn/kznfile/translatorset.h"
#include "platform/runtime/activities/disk.h"

/// What a channel holds of a file, ready to be read. All is null while the file is not known.
struct ChannelRows
{
    Linked<ITranslatorSet> translators; // null also for an optional file that does not exist
    Linked<IInMemoryIndexManager> manager;
};

/// Of the activities that read files other than indexes.
class CQuirnDiskBaseActivityFactory : public CAgentActivityFactory
{
public:
    explicit CQuirnDiskBaseActivityFactory(const ActivityNode &node, const char *name = "DiskRead ");

    const ChannelRows &queryRows() const { return rows; }
    /// The same of a file that a request names.
    ChannelRows openRows(const IResolvedFile &file, IHVundDiskReadBaseArg &helper, unsigned channel,
                         bool preload) const;

    bool isGrouped;

private:
    void openDataFile(IHVundDiskReadBaseArg &helper, const ActivityNode &node);
    void addIndexes(const IPropertyTree &tree);

    ChannelRows rows;
};

/// One of several readers that each take a share of the rows.
struct Stripe
{
    unsigned number = 0;
    unsigned count = 1;
};

/// Base of the activities that read files other than indexes. They take the rows from `reader`, one by one.
///
/// Where a reply ends before the file does, the next one goes on by: u32 rows sent so far, a byte that tells whether
/// the reader is keyed, and the reader's position.
class CQuirnDiskReadBaseActivity : public CQuirnAgentActivity
{
public:
    enum Order
    {
        any,
        asStored, // no in-memory index is used
        asText    // the same, without groups: `stream` is read
    };
    CQuirnDiskReadBaseActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet,
                               const CQuirnDiskBaseActivityFactory &factory, Order order = any, Stripe stripe = {});
    void onCreate() override;

protected:
    /// Around the rows of one reply: the reader answers what transforms ask about them.
    class CallbackScope
    {
    public:
        CallbackScope(IHVundDiskReadBaseArg &helper, IVundDiskCallback &callback) : helper(helper)
        {
            helper.setCallback(&callback);
        }
        ~CallbackScope() { helper.setCallback(nullptr); }
        CallbackScope(const CallbackScope &) = delete;
        CallbackScope &operator=(const CallbackScope &) = delete;

    private:
        IHVundDiskReadBaseArg &helper;
    };

    byte checkAnswer() const override { return 1; }
    RtlText queryDynamicFileName() const override { return RtlText(helper.getFileName()); }
    void setVariableFileInfo() override;

    /// For kinds without groups. Null at the end, and when the activity was aborted.
    const byte *nextRow()
    {
        if (isAborted())
            return nullptr;
        const byte *row = reader->nextRow();
        return row || !isGrouped ? row : reader->nextRow();
    }
    /// Of the whole request; before the first row.
    void setLimits(IHVundCompoundExtra &limits);
    /// For each row that was written; size 0 was none. False: the reply is complete. The row that a limit no longer
    /// allows ends it: the server fails when it comes to that row, and not when it needs only those before.
    bool noteRow(size32_t size)
    {
        if (!size)
            return true;
        totalSizeSent += size;
        ++processed;
        return processed <= rowLimit && processed != stopAfter;
    }
    /// Makes a row of the text at `pos` of the stream.
    template <class Transform> size32_t namingLine(offset_t pos, const Transform &transform) const
    {
        try {
            return transform();
        } catch (IException *e) {
            throw nameLine(e, *rows.manager, rows.translators.get(), *stream, pos);
        }
    }
    bool isFull() const { return totalSizeSent > chunkSize; }
    /// Ends the reply behind the rows that are finished. The server will ask for more.
    void sendContinuation(IMessagePacker &output) const;

    const CQuirnDiskBaseActivityFactory &factory;
    IHVundDiskReadBaseArg &helper;
    const bool isGrouped;
    Owned<IDirectReader> reader;
    IDirectStreamReader *stream = nullptr; // only of text
    unsigned processed = 0;                // rows sent, earlier replies included

private:
    void createReader();

    const Order order;
    const Stripe stripe;
    ChannelRows rows;
    uint64_t rowLimit = NoLimit64, stopAfter = NoChooseLimit;
    uint64_t totalSizeSent = 0; // in this reply
    const unsigned chunkSize;
};

/// The whole factory of a kind whose activity needs nothing but its factory.
template <class Activity> class SimpleDiskFactory final : public CQuirnDiskBaseActivityFactory
{
public:
    using CQuirnDiskBaseActivityFactory::CQuirnDiskBaseActivityFactory;
    IQuirnAgentActivity *createActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet) const override
    {
        return startActivity(new Activity(logctx, packet, *this));
    }
};
