#include "kzn/kznkey/memoryindex.h"

#include "kzn/kzn/errors.h"
#include "platform/observe/log.h"

InMemoryIndex::InMemoryIndex(const RtlRecord &record, const UnsignedArray &fields) : record(record)
{
    for (unsigned field : fields) {
        constexpr unsigned scoreOfVariable = 5;
        const size32_t size = record.typeOf(field).getMinSize();
        totalScore += size ? size : scoreOfVariable;
        sortFields.append(field);
        description +=
            (description.empty() ? "" : ".") + std::string(record.nameOf(field)) + "." + std::to_string(field);
    }
}

void InMemoryIndex::build(const ChannelFile &file)
{
    collectRows(file);
    sort(file);
}

void InMemoryIndex::build(const ChannelFile &file, const InMemoryIndex &done)
{
    rows = done.rows;
    sort(file);
}

void InMemoryIndex::collectRows(const ChannelFile &file)
{
    const size32_t fixedSize = record.getFixedSize();
    if (fixedSize)
        rows.reserve(file.size() / fixedSize);
    for (const ChannelFile::Part &part : file.queryParts()) {
        if (fixedSize && part.length % fixedSize)
            throwErrorf(errorFile, "File size %llu is not a multiple of fixed record size %u",
                        (unsigned long long)part.length, fixedSize);
        for (offset_t at = part.start; at < part.end();) {
            const size32_t size = record.measure(file.queryImage() + at, size32_t(part.end() - at));
            REQUIRE_AS(size && size != NotFound, "thisRecSize <= length");
            rows.push_back(uint32_t(at));
            at += size;
        }
    }
}

void InMemoryIndex::sort(const ChannelFile &file)
{
    image = file.queryImage();
    DBGLOG("Sorting key %s", description.c_str());
    qsortarray(rows.data(), rows.size(), *this);
    DBGLOG("Finished sorting key %s", description.c_str());
}

int InMemoryIndex::docompare(const void *left, const void *right) const
{
    const uint32_t leftAt = *static_cast<const uint32_t *>(left), rightAt = *static_cast<const uint32_t *>(right);
    const byte *leftRow = image + leftAt, *rightRow = image + rightAt;
    for (unsigned field : sortFields)
        if (int order = record.typeOf(field).compare(leftRow + record.offsetOf(leftRow, field),
                                                     rightRow + record.offsetOf(rightRow, field)))
            return order;
    return leftAt < rightAt ? -1 : leftAt > rightAt;
}

namespace {

/// The searcher reads the index through this reader. It looks for the start of each range in the conditions on the
/// leading fields, and goes on from there.
class InMemoryIndexCursor final : public ChannelReader, private ISourceRowCursor
{
public:
    InMemoryIndexCursor(const ChannelFile &file, const InMemoryIndex &index, RowFilter &&storedFilter,
                        unsigned lastRead, const ITranslatorSet *translators)
        : ChannelReader(file, translators), index(&index), image(file.queryImage()), current(lastRead),
          postFilter(std::move(storedFilter)),
          searcher(index.queryRecord(), index.querySortFields(), takeIndexed(), this), view(index.queryRecord())
    {
        if (!file.queryParts().empty())
            useSubFile(file.queryParts()[0].subFile); // all subfiles have the same format
    }

    const byte *nextRow() override
    {
        while (!ended && searcher.next()) {
            const byte *row = searcher.queryRow();
            if (postFilter.numFilters()) {
                view.setRow(row, postFilter.countFieldsNeeded());
                if (!postFilter.matches(view))
                    continue;
            }
            return translate(row);
        }
        ended = true;
        return nullptr;
    }
    void finishedRow() override {}
    void serializeCursorPos(MemoryBuffer &out) const override
    {
        out.append(index->queryDescription().c_str()).append(current);
    }
    bool isKeyed() const override { return true; }
    IDirectStreamReader *queryDirectStreamReader() override { throwInternalError(); }

private:
    const RowFilter &takeIndexed()
    {
        postFilter.extractMemKeyFilter(index->querySortFields(), indexed);
        return indexed;
    }
    offset_t tellRow() const override { return index->rowAt(current); }

    const byte *queryCurrent()
    {
        if (current < index->countRows())
            return image + index->rowAt(current);
        ended = true;
        return nullptr;
    }
    const byte *findNext(const RowCursor &wanted) override
    {
        unsigned low = current + 1, high = index->countRows(); // NotFound + 1 = 0
        while (low < high) {
            const unsigned middle = low + (high - low) / 2;
            view.setRow(image + index->rowAt(middle), wanted.countFieldsNeeded());
            if (wanted.compareWithWanted(view) < 0)
                low = middle + 1;
            else
                high = middle;
        }
        current = low;
        return queryCurrent();
    }
    const byte *next() override
    {
        ++current;
        return queryCurrent();
    }
    void reset() override
    {
        current = NotFound;
        ended = false;
    }

    const Linked<const InMemoryIndex> index;
    const byte *const image;
    unsigned current; // entry of the last row; NotFound before the first row
    bool ended = false;
    RowFilter postFilter; // conditions that the index does not cover
    RowFilter indexed;
    KeySearcher searcher;
    RtlDynRow view;
};

} // namespace

IDirectReader *createIndexReader(const ChannelFile &file, const InMemoryIndex &index, RowFilter &&storedFilter,
                                 unsigned lastRead, const ITranslatorSet *translators)
{
    return new InMemoryIndexCursor(file, index, std::move(storedFilter), lastRead, translators);
}
