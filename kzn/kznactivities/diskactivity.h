#pragma once

#include "kzn/kznactivities/factory.h"
#include "kzn/kznfile/indexmanager.h"
#include "kzn/kznfile/textplace.h"
#include "kzn/kznfile/translatorset.h"
#include "platform/runtime/activities/disk.h"

/// The part of a file that a channel has, ready to be read. All members are null while the file is not known.
struct ChannelRows
{
    Linked<ITranslatorSet> translators; // also null for an optional file that does not exist
    Linked<IInMemoryIndexManager> manager;
};

/// Base of the factories of activities that read files other than indexes.
class CQuirnDiskBaseActivityFactory : public CAgentActivityFactory
{
public:
    explicit CQuirnDiskBaseActivityFactory(const ActivityNode &node, const char *name = "DiskRead ");

    const ChannelRows &queryRows() const { return rows; }
    /// Opens a file that a request names.
    ChannelRows openRows(const IResolvedFile &file, IHVundDiskReadBaseArg &helper, unsigned channel,
                         bool preload) const;

    bool isGrouped;

private:
    void openDataFile(IHVundDiskReadBaseArg &helper, const ActivityNode &node);
    void addIndexes(const IPropertyTree &tree);

    ChannelRows rows;
};

/// The share of one of several readers that read the rows together.
struct Stripe
{
    unsigned number = 0;
    unsigned count = 1;
};

/// Base of the activities that read files other than indexes. They take the rows from `reader`, one by one.
///
/// If a reply ends before the file does, the next reply continues with these values: the number of rows sent so far as
/// u32, a byte that says whether the reader is keyed, and the position of the reader.
class CQuirnDiskReadBaseActivity : public CQuirnAgentActivity
{
public:
    enum Order
    {
        any,
        asStored, // without an in-memory index
        asText    // like asStored, but without groups; reads `stream`
    };
    CQuirnDiskReadBaseActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet,
                               const CQuirnDiskBaseActivityFactory &factory, Order order = any, Stripe stripe = {});
    void onCreate() override;

protected:
    /// Create it before the rows of a reply are read. The reader then answers what transforms ask about the rows.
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

    /// Returns the next row for kinds without groups. Returns null at the end, and if the activity was aborted.
    const byte *nextRow()
    {
        if (isAborted())
            return nullptr;
        const byte *row = reader->nextRow();
        return row || !isGrouped ? row : reader->nextRow();
    }
    /// Sets the limits for the whole request. Call it before the first row.
    void setLimits(IHVundCompoundExtra &limits);
    /// Call this for each row, with the size that was written; 0 means that there was no row. Returns false if the
    /// reply is complete. The row that exceeds the limit is sent, and ends the reply. The server fails when it reaches
    /// this row, but not if it needs only the rows before it.
    bool noteRow(size32_t size)
    {
        if (!size)
            return true;
        totalSizeSent += size;
        ++processed;
        return processed <= rowLimit && processed != stopAfter;
    }
    /// Makes a row from the text at `pos` of the stream. Failures name the line.
    template <class Transform> size32_t namingLine(offset_t pos, const Transform &transform) const
    {
        try {
            return transform();
        } catch (IException *e) {
            throw nameLine(e, *rows.manager, rows.translators.get(), *stream, pos);
        }
    }
    bool isFull() const { return totalSizeSent > chunkSize; }
    /// Ends the reply after the rows that are finished. The server will ask for more.
    void sendContinuation(IMessagePacker &output) const;

    const CQuirnDiskBaseActivityFactory &factory;
    IHVundDiskReadBaseArg &helper;
    const bool isGrouped;
    Owned<IDirectReader> reader;
    IDirectStreamReader *stream = nullptr; // set only for text
    unsigned processed = 0;                // number of rows sent, including earlier replies

private:
    void createReader();

    const Order order;
    const Stripe stripe;
    ChannelRows rows;
    uint64_t rowLimit = NoLimit64, stopAfter = NoChooseLimit;
    uint64_t totalSizeSent = 0; // number of bytes sent in this reply
    const unsigned chunkSize;
};

/// The complete factory of a kind whose activity needs only its factory.
template <class Activity> class SimpleDiskFactory final : public CQuirnDiskBaseActivityFactory
{
public:
    using CQuirnDiskBaseActivityFactory::CQuirnDiskBaseActivityFactory;
    IQuirnAgentActivity *createActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet) const override
    {
        return startActivity(new Activity(logctx, packet, *this));
    }
};
