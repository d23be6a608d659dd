// The conditions on the keyed fields of an index. Keyed fields have a fixed size and sort by their bytes, so the values
// are kept as they are stored, and a whole key is compared like one text.
//
// The keys that a filter allows are one stretch or several: within a stretch, every possible key is allowed.
#pragma once

#include "platform/index/table.h"
#include "platform/runtime/fieldranges.h"
#include <cstring>
#include <vector>

class RtlRecord;
class RowFilter;
struct RtlField;
struct IFieldFilter;

namespace keyfile {

// Returns false, and changes nothing, if this is the highest value already.
bool increment(byte *value, size32_t size);

class KeyFilter
{
public:
    // Takes the conditions on fields of the key. `rest` gets the numbers of the others. Each call has to name the same
    // record.
    void compile(const RtlRecord &record, const FieldRanges &conditions, size32_t keyedSize,
                 std::vector<unsigned> &rest);
    // Does the same if some conditions cannot be expressed as FieldRanges.
    void compile(const RtlRecord &record, const FieldRanges &conditions, const RowFilter &others, size32_t keyedSize,
                 std::vector<unsigned> &rest, std::vector<unsigned> &restOfOthers);
    // Is quicker than `compile` when only the values differ from those of the last call, as from lookup to lookup.
    // Returns false if other things differ: then nothing has changed.
    bool replaceValues(const FieldRanges &conditions, size32_t keySize)
    {
        if (!stretchForm || stretchForm != conditions.queryForm() || keySize != keyedSize)
            return false;
        takeValues(conditions);
        return true;
    }

    enum Lift
    {
        same,
        raised,
        none
    };
    // Changes the key to the lowest one that is allowed and not below it. Returns `none` if there is no such key.
    Lift lift(byte *key) const;
    // Is cheaper than `lift`. May read 7 bytes after the key.
    bool allows(const byte *key) const;
    // Makes tests that tell the same as `allows` for the keys of one leaf, if these are between `firstKey` and
    // `lastKey`. Returns false if there are none: then only `allows` can tell.
    bool makeTests(const Table &keys, std::vector<Table::Test> &tests) const;
    // Returns true if the key is below `firstKey` in the leading fields that have only one value.
    bool isBefore(const byte *key) const { return memcmp(key, firstKey(), singleBytes) < 0; }
    unsigned version() const { return numStarts; } // changes with the conditions
    // Returns the last key of the stretch that an allowed key belongs to. It may be written to `room`.
    const byte *findStretchEnd(const byte *key, byte *room) const;
    // True if there is only one stretch, as for the lookup of one value.
    bool isOneStretch() const { return oneStretch; }
    // The lowest and the highest allowed key. If there are several stretches, the limits may be wider.
    const byte *firstKey() const { return stretch.data(); }
    const byte *lastKey() const { return stretch.data() + keyedSize; }
    // If only one value is allowed for the `length` bytes at `offset`, writes it to `out` and returns true.
    bool isSingleValue(size32_t offset, size32_t length, byte *out) const;
    bool isWildAtFirst() const { return oneStretch ? !keyEnd : conditions[0].offset; }
    size32_t keySize() const { return keyedSize; }

private:
    struct Condition // on one field
    {
        size32_t offset, size;
        size32_t ranges, numRanges; // where they are in `values`: the lowest and the highest value of each, ascending
        // The ends of the range as numbers, if there is only one and its values have up to 8 bytes. If not, `least` is
        // above `most`.
        uint64_t least, most;
    };
    void start(size32_t keySize);
    void takeValues(const FieldRanges &given)
    {
        copyShort(stretch.data(), given.lowestRow(), keyEnd);
        copyShort(stretch.data() + keyedSize, given.highestRow(), keyEnd);
    }
    bool compileStretch(const RtlRecord &record, const FieldRanges &given, std::vector<unsigned> &rest);
    void findEnds();
    void endStretch();
    const RtlField *findWithinKey(const RtlRecord &record, unsigned field) const;
    Condition &add(const RtlField &field, unsigned numRanges);
    bool addRange(const RtlRecord &record, const FieldRanges &given, unsigned i);
    void addRanges(Condition &condition, const IFieldFilter &filter);
    void noteAdded(Condition &condition);
    const byte *low(const Condition &c, unsigned range) const { return &values[c.ranges + 2 * size_t(range) * c.size]; }
    const byte *high(const Condition &c, unsigned range) const { return low(c, range) + c.size; }
    unsigned findRange(const Condition &c, const byte *value) const;
    bool allowsNumber(const Condition &c, uint64_t number) const;
    void noteNumbers(Condition &c) const;

    unsigned numStarts = 0;
    size32_t keyedSize = 0;
    size32_t keyEnd = 0;      // where the field of the last condition ends
    size32_t singleBytes = 0; // how many bytes at the start of a key have only one value
    bool oneStretch = true;
    std::vector<byte> stretch; // `firstKey` and `lastKey`
    uint64_t stretchForm = 0;  // the form of the ranges that it was made from; 0: it was made in another way

    // These are used if there are several stretches.
    bool allowsNothing = false;
    std::vector<Condition> conditions;
    std::vector<byte> values; // does not shrink; ends with 7 bytes that `numberOf` may read
    size32_t usedValues = 0;
};

} // namespace keyfile
