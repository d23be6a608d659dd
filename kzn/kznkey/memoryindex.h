#pragma once

#include "kzn/kznkey/rowreader.h"
#include "platform/core/sort.h"

#include <string>
#include <vector>

/// The rows of a file's image, sorted by some of its fields. Equal rows are in the order of the image.
class InMemoryIndex final : public CInterface, private ICompare
{
public:
    /// Creates an empty index. Its description identifies the order by names and numbers of the fields, for example
    /// "surname.2.forename.1".
    InMemoryIndex(const RtlRecord &record, const UnsignedArray &sortFields);

    void build(const ChannelFile &file); // the file has to be in memory
    /// Does the same faster, with an index of the same file that was built before.
    void build(const ChannelFile &file, const InMemoryIndex &done);

    const std::string &queryDescription() const { return description; }
    const UnsignedArray &querySortFields() const { return sortFields; }
    unsigned getTotalScore() const { return totalScore; } // the highest score that a filter can reach
    const RtlRecord &queryRecord() const { return record; }

    unsigned countRows() const { return unsigned(rows.size()); }
    uint32_t rowAt(unsigned entry) const { return rows[entry]; } // returns the position in the image

private:
    void collectRows(const ChannelFile &file);
    void sort(const ChannelFile &file);
    int docompare(const void *left, const void *right) const override;

    const RtlRecord &record;
    UnsignedArray sortFields;
    std::string description;
    unsigned totalScore = 0;
    std::vector<uint32_t> rows;
    const byte *image = nullptr;
};

/// Returns a new reader for the rows that pass the filter. It begins after `lastRead`, an entry of the index, or with
/// the first row if that is NotFound.
[[nodiscard]] IDirectReader *createIndexReader(const ChannelFile &file, const InMemoryIndex &index,
                                               RowFilter &&storedFilter, unsigned lastRead,
                                               const ITranslatorSet *translators);
