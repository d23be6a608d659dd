#include "kzn/kznserver/querypacket.h"

#include "kzn/kzn/errors.h"

IQuirnQueryPacket *CQuirnServerQueryPacket::getDebugResponse(unsigned sequence)
{
    if (sequence == lastDebugSequence)
        return lastDebugResponse.getLink();
    lastDebugResponse.clear();
    return nullptr;
}

void CQuirnServerQueryPacket::setDebugResponse(unsigned sequence, IQuirnQueryPacket *response)
{
    lastDebugSequence = sequence;
    lastDebugResponse.link(response);
}

namespace {

class CRowArrayMessageUnpackCursor final : public CInterfaceOf<IMessageUnpackCursor>
{
public:
    CRowArrayMessageUnpackCursor(quirnmem::RowArray &data, const CRowArrayMessageResult *result)
        : data(data), result(result)
    {
    }
    bool atEOF() const override { return data.length() == 0; }
    bool isSerialized() const override { return false; }
    const void *getNext(int) override { return atEOF() ? nullptr : data.takeFirst(); }
    const RecordLengthType *getNextLength() override { throwInternalError(); }

private:
    quirnmem::RowArray &data;
    const Linked<const CRowArrayMessageResult> result;
};

} // namespace

IMessageUnpackCursor *CRowArrayMessageResult::getCursor(quirnmem::IRowManager *) const
{
    return new CRowArrayMessageUnpackCursor(data, this);
}

const void *CRowArrayMessageResult::getMessageHeader(unsigned &) const { throwInternalError(); }
void CRowArrayMessageResult::discard() const { throwInternalError(); }

// ---- Rows that are made when they are read -----------------------------------------------------------------------

namespace {

class LocalRowsResult final : public CInterface, public IMessageResult, public IMessageUnpackCursor
{
public:
    COUNT_THROUGH(CInterface)

    explicit LocalRowsResult(ILocalRowSource &source) : source(source) {}

    IMessageUnpackCursor *getCursor(quirnmem::IRowManager *) const override
    {
        return linked(const_cast<LocalRowsResult *>(this));
    }
    const void *getMessageHeader(unsigned &) const override { throwInternalError(); }
    const void *getMessageMetadata(unsigned &length) const override
    {
        length = 0;
        return nullptr;
    }
    void discard() const override {}

    bool atEOF() const override { return isEnd; }
    bool isSerialized() const override { return false; }
    const void *getNext(int) override { return isEnd ? nullptr : source.nextLocalRow(isEnd); }
    const RecordLengthType *getNextLength() override { throwInternalError(); }

private:
    ILocalRowSource &source;
    bool isEnd = false;
};

} // namespace

IMessageResult *createLocalRowsResult(ILocalRowSource &borrowed) { return new LocalRowsResult(borrowed); }
