#pragma once

#include "kzn/kznkey/rowreader.h"
#include "platform/core/sort.h"

#include <string>
#include <vector>

/// The rows of a file's image in the order of some of its fields; equal ones as they lie in the image.
class InMemoryIndex final : public CInterface, private ICompare
{
public:
    /// "surname.2.forename.1": names and numbers of the fields, which say what order this is.
    InMemoryIndex(const RtlRecord &record, const UnsignedArray &sortFields);

    void build(const ChannelFile &file);                            // of a file that is in memory
    void build(const ChannelFile &file, const InMemoryIndex &done); // the same, from an index over the same file

    const std::string &queryDescription() const { return description; }
    const UnsignedArray &querySortFields() const { return sortFields; }
    unsigned getTotalScore() const { return totalScore; } // the most that a filter may score
    const RtlRecord &queryRecord() const { return record; }

    unsigned countRows() const { return unsigned(rows.size()); }
    uint32_t rowAt(unsigned entry) const { return rows[entry]; } // its place in the image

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

/// New. The rows that pass the filter, behind `lastRead`, an entry of the index; NotFound: from the first one on.
[[nodiscard]] IDirectReader *createIndexReader(const ChannelFile &file, const InMemoryIndex &index,
                                               RowFilter &&storedFilter, unsigned lastRead,
                                               const ITranslatorSet *translators);
