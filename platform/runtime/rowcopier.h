#pragma once

// Makes rows from other rows by copying the bytes of their values where possible.

#include "platform/runtime/record.h"
#include "platform/runtime/rowbuilder.h"

#include <memory>
#include <vector>

// For outputs of fixed size. What to copy is found out once, so that not every field has to be looked at in each row.
class RtlRowCopier
{
public:
    RtlRowCopier() = default;
    explicit RtlRowCopier(const RtlRecord &output)
        : image(output.queryDefaultRow(), output.queryDefaultRow() + output.getFixedSize())
    {
    }
    // Copies a field of input row number `row` to the field `to`. Returns false if the types store their values
    // differently.
    bool add(const RtlField &to, unsigned row, const RtlRecord &from, unsigned field);
    byte *queryImage() { return image.data(); } // a row with all defaults, into which values are copied
    bool isEmpty() const { return image.empty(); }

    size32_t write(ARowBuilder &out, const void *const *rows) const;

private:
    struct Copy
    {
        const RtlRecord &from;
        unsigned row, field;
        bool isFixed, isSwapped; // isFixed: the field is at offset `at` in each row
        size32_t at, to, size;
        uint64_t flipped; // the sign bit, which a swapped number has inverted
    };
    std::vector<byte> image;
    std::vector<Copy> copies;
};

// Finds out, once, where the fields of an output row come from: from the first of one or two rows that has a field of
// the name.
class RtlFieldSources
{
public:
    struct Row
    {
        IOutputMetaData *format; // null: there is no such row; the same at each call
        const void *row;         // null: the fields have their defaults
    };
    RtlFieldSources() = default;
    // For helpers with rows of these formats. All runs of the query share what was found when it was loaded.
    RtlFieldSources(IOutputMetaData *output, IOutputMetaData *first, IOutputMetaData *second = nullptr);
    RtlFieldSources(const RtlFieldSources &) = delete;
    RtlFieldSources &operator=(const RtlFieldSources &) = delete;

    size32_t convert(ARowBuilder &out, IOutputMetaData *output, Row first, Row second = {nullptr, nullptr})
    {
        if (!plan || plan->output != output)
            find(output, first.format, second.format);
        const void *const rows[] = {first.row, second.row};
        const bool isWhole = first.row && (second.row || !second.format);
        return plan->canJoin && isWhole ? plan->join(out, rows) : plan->copy(out, rows, isWhole);
    }

    // Throws if neither row has one of the output's fields, which would then be empty in all rows.
    static void check(IOutputMetaData *output, IOutputMetaData *first, IOutputMetaData *second = nullptr);
    static void checkField(const RtlField &, IOutputMetaData *first, IOutputMetaData *second = nullptr);

private:
    friend class KeptPlans;
    enum class How : byte
    {
        asIs,      // copied, together with the following fields if both rows have them in the same order
        swapped,   // with the bytes in reverse order
        unpadded,  // the text of a field of fixed size, without its padding
        converted, // converted by the row writer
        defaulted  // neither row has the field
    };
    struct Source // where one or more fields of the output come from
    {
        How how;
        unsigned row, field;
        RtlFieldSpan span; // the fields to copy
        uint64_t flipped;  // the sign bit, which a swapped number has inverted
    };
    struct Plan
    {
        Plan(IOutputMetaData *output, IOutputMetaData *first, IOutputMetaData *second);
        size32_t join(ARowBuilder &out, const void *const *rows) const;
        size32_t copy(ARowBuilder &out, const void *const *rows, bool areAllThere) const;

        IOutputMetaData *const output;     // borrowed, like the records of the rows
        const RtlRecord *const records[2]; // the second may be null
        std::vector<Source> sources;
        bool canJoin = false; // works without the copier and the row writer
        RtlRowCopier copier;  // empty: it cannot make this output

    private:
        void findCopies(const RtlRecord &record);
    };
    static How howToWrite(const RtlFieldType &to, const RtlFieldType &from);
    void find(IOutputMetaData *output, IOutputMetaData *first, IOutputMetaData *second);

    const Plan *plan = nullptr; // null: not found out yet
    std::unique_ptr<const Plan> own;
};
