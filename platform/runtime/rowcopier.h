#pragma once

// Makes rows from others where the bytes of their values can be copied as they are.

#include "platform/runtime/record.h"
#include "platform/runtime/rowbuilder.h"

#include <memory>
#include <vector>

// For an output of fixed size. What is found once for all rows takes the place of a look at each field of each row.
class RtlRowCopier
{
public:
    RtlRowCopier() = default;
    explicit RtlRowCopier(const RtlRecord &output)
        : image(output.queryDefaultRow(), output.queryDefaultRow() + output.getFixedSize())
    {
    }
    // The field gets the value of that field of the given row. False: its type has other bytes for it.
    bool add(const RtlField &to, unsigned row, const RtlRecord &from, unsigned field);
    byte *queryImage() { return image.data(); } // of a row without the copies: the defaults
    bool isEmpty() const { return image.empty(); }

    size32_t write(ARowBuilder &out, const void *const *rows) const;

private:
    struct Copy
    {
        const RtlRecord &from;
        unsigned row, field;
        bool isFixed, isSwapped; // fixed: it is at `at` in each row
        size32_t at, to, size;
        uint64_t flipped; // of a swapped number
    };
    std::vector<byte> image;
    std::vector<Copy> copies;
};

// Where the fields of an output row come from: the first of one or two rows that has one of the name. Found once.
class RtlFieldSources
{
public:
    struct Row
    {
        IOutputMetaData *format; // null: there is none. The same each time
        const void *row;         // null: its fields get what a new row has
    };
    RtlFieldSources() = default;
    // Of a helper, for rows of these formats: all runs of the query share what its load has found.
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

    // Throws when neither has one of the fields, which would be empty in all rows.
    static void check(IOutputMetaData *output, IOutputMetaData *first, IOutputMetaData *second = nullptr);
    static void checkField(const RtlField &, IOutputMetaData *first, IOutputMetaData *second = nullptr);

private:
    friend class KeptPlans;
    enum class How : byte
    {
        asIs,      // as they are, with the fields behind it that both rows have side by side
        swapped,   // in the other order of bytes
        unpadded,  // the text of a field of fixed size
        converted, // by the row writer
        defaulted  // neither row has the field
    };
    struct Source // of a field of the output, or of several
    {
        How how;
        unsigned row, field;
        RtlFieldSpan span; // of what is copied
        uint64_t flipped;  // of a swapped number
    };
    struct Plan
    {
        Plan(IOutputMetaData *output, IOutputMetaData *first, IOutputMetaData *second);
        size32_t join(ARowBuilder &out, const void *const *rows) const;
        size32_t copy(ARowBuilder &out, const void *const *rows, bool areAllThere) const;

        IOutputMetaData *const output;     // borrowed, as the records of the rows
        const RtlRecord *const records[2]; // the second may be null
        std::vector<Source> sources;
        bool canJoin = false; // neither the copier nor the row writer is needed
        RtlRowCopier copier;  // empty: it cannot make the output

    private:
        void findCopies(const RtlRecord &record);
    };
    static How howToWrite(const RtlFieldType &to, const RtlFieldType &from);
    void find(IOutputMetaData *output, IOutputMetaData *first, IOutputMetaData *second);

    const Plan *plan = nullptr; // null: still to be found
    std::unique_ptr<const Plan> own;
};
