/*
 * Wraps an input so that its groups vanish, its rows come sorted, or new groups form where the key
 * changes. The wrappers stack: the one that forms groups pulls from one without group ends, which
 * may sort first. Rows are pulled on demand, but a sorter is given the input at the first read.
 */
#include "platform/streams/inputreaders.h"
#include "platform/core/error.h"
#include "platform/core/runscope.h"
#include "platform/rowmem/row.h"
#include "platform/streams/sortalgorithm.h"

using quirnmem::OwnedRow;

namespace {

class Reader : public CInterfaceOf<IEngineRowStream>
{
public:
    void stop() override {}
    void resetEOF() override { throwUnexpectedCall("resetEOF"); }
};

class DegroupedReader : public Reader
{
public:
    explicit DegroupedReader(IEngineRowStream *input) : input(input) {}
    const void *nextRow() override
    {
        // One null only ends a group, so the second read gets the next group's first row. Two
        // nulls in succession are the end.
        const void *row = input->nextRow();
        return row ? row : input->nextRow();
    }

private:
    IEngineRowStream *input;
};

class SortedReader : public Reader
{
public:
    SortedReader(IEngineRowStream *input, ISortAlgorithm *taken) : rows(input), sorter(taken) {}
    ~SortedReader() override { sorter->reset(); }
    const void *nextRow() override
    {
        // The sorter reads through `rows`, which hides group ends, so its one group is the whole
        // input.
        if (!std::exchange(hasRead, true))
            sorter->takeGroup(&rows);
        return sorter->nextSorted();
    }

private:
    DegroupedReader rows;
    Owned<ISortAlgorithm> sorter;
    bool hasRead = false;
};

class GroupedReader : public Reader
{
public:
    GroupedReader(Reader *taken, const ICompare *compare) : input(taken), compare(*compare) {}
    const void *nextRow() override
    {
        checkStep(); // the rows come from memory, so this is the place to check for a stop
        if (!std::exchange(hasRead, true))
            next.take(input->nextRow());
        // Rows A, A, B come out as A, A, null, B, null. While the null between them is returned,
        // `next` keeps B. Once `next` is empty, the input is not read again.
        if (std::exchange(groupEnded, false) || !next)
            return nullptr;
        OwnedRow row(std::move(next));
        next.take(input->nextRow());
        groupEnded = next && compare.docompare(row.get(), next.get()) != 0;
        return row.detach();
    }

private:
    Owned<Reader> input;
    const ICompare &compare;
    OwnedRow next;
    bool hasRead = false, groupEnded = false;
};

} // namespace

IRowStream *createSortedInputReader(IEngineRowStream *input, ISortAlgorithm *taken)
{
    return new SortedReader(input, taken);
}

IRowStream *createDegroupedInputReader(IEngineRowStream *input) { return new DegroupedReader(input); }

IRowStream *createGroupedInputReader(IEngineRowStream *input, const ICompare *compare)
{
    return new GroupedReader(new DegroupedReader(input), compare);
}

IRowStream *createSortedGroupedInputReader(IEngineRowStream *input, const ICompare *compare, ISortAlgorithm *taken)
{
    return new GroupedReader(new SortedReader(input, taken), compare);
}
