#include "kzn/kznkey/rowreader.h"

#include "kzn/kzn/errors.h"
#include "platform/core/runscope.h"
#include "platform/runtime/serialize.h"
#include "platform/runtime/translate.h"

#include <optional>

const byte *ChannelReader::lookupBlob(uint64_t) { throwInternalError(); }

void ChannelReader::useSubFile(unsigned subFile) { translator = translators->queryTranslator(subFile); }

const byte *ChannelReader::translate(const byte *row)
{
    if (!translator)
        return row;
    translated.clear();
    translator->translate(translated, *this, row);
    return translated.toByteArray();
}

void copyFilter(const RowFilter &filter, const ITranslatorSet &translators, unsigned subFile, RowFilter &out)
{
    out.clear();
    for (unsigned i = 0; i < filter.numFilters(); ++i)
        out.addFilter(linked(filter.queryFilter(i)));
    if (const IKeyTranslator *conditions = translators.queryKeyTranslator(subFile))
        conditions->translate(out);
}

namespace {

class StreamReader final : public ChannelReader
{
public:
    StreamReader(const ChannelFile &file, ChannelStream *taken, const RowFilter &given, bool returnsGroups,
                 const ITranslatorSet *translators)
        : ChannelReader(file, translators), stream(taken), rows(taken), returnsGroups(returnsGroups)
    {
        for (unsigned i = 0; i < given.numFilters(); ++i)
            wanted.addFilter(linked(given.queryFilter(i)));
    }

    const byte *nextRow() override
    {
        while (!rows.eos()) {
            checkStep();
            if (endsGroup) {
                endsGroup = false;
                if (std::exchange(anyInGroup, false) && returnsGroups)
                    return nullptr;
            }
            if (stream->querySubFile() != subFile)
                openSubFile(stream->querySubFile());
            prefetcher->readAhead(rows);
            if (isGrouped)
                endsGroup = rows.readGroupEnd() != 0;
            if (accepts(rows.queryRow())) {
                anyInGroup = true;
                return translate(rows.queryRow());
            }
            rows.finishedRow();
        }
        return nullptr;
    }
    void finishedRow() override { rows.finishedRow(); }
    void serializeCursorPos(MemoryBuffer &out) const override { out.append(uint64_t(rows.tell())); }
    bool isKeyed() const override { return false; }
    IDirectStreamReader *queryDirectStreamReader() override
    {
        REQUIRE(!translators || !translators->isTranslating());
        return stream.get();
    }

private:
    offset_t tellRow() const override { return rows.tell(); }

    void openSubFile(unsigned number)
    {
        subFile = number;
        useSubFile(number);
        isGrouped = translators->isGrouped(number);
        prefetcher.take(translators->getPrefetcher(number));
        copyFilter(wanted, *translators, number, filter);
        view.reset();
        if (filter.numFilters())
            view.emplace(translators->queryActualLayout(number)->queryRecordAccessor(true));
    }
    bool accepts(const byte *row)
    {
        if (!view)
            return true;
        view->setRow(row, filter.countFieldsNeeded());
        return filter.matches(*view);
    }

    const Owned<ChannelStream> stream;
    CVundContiguousRowBuffer rows;
    const bool returnsGroups; // if not set, ends of groups are skipped
    bool endsGroup = false;
    bool anyInGroup = false;
    RowFilter wanted; // in the fields that the query wants

    unsigned subFile = NotFound; // the subfile that the following members are for
    bool isGrouped = false;      // if set, a byte after each row says whether its group ends
    Owned<ISourceRowPrefetcher> prefetcher;
    RowFilter filter;
    std::optional<RtlDynRow> view; // set only if there is a filter
};

} // namespace

IDirectReader *createStreamReader(const ChannelFile &file, ChannelStream *taken, const RowFilter &filter,
                                  bool returnsGroups, const ITranslatorSet *translators)
{
    return new StreamReader(file, taken, filter, returnsGroups, translators);
}
