// The conditions on the keyed fields of an index, as stored bytes: keyed fields have a fixed width and sort by their
// bytes, so that a whole key is compared like one text.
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

// True when it was below the highest value, which it leaves as it is.
bool increment(byte *value, size32_t size);

class KeyFilter
{
public:
    // Takes those conditions whose fields lie within the key; `rest` are the numbers of the others. Each call has the
    // same record.
    void compile(const RtlRecord &record, const FieldRanges &conditions, size32_t keyedSize,
                 std::vector<unsigned> &rest);
    // The same where there are some of another kind.
    void compile(const RtlRecord &record, const FieldRanges &conditions, const RowFilter &others, size32_t keyedSize,
                 std::vector<unsigned> &rest, std::vector<unsigned> &restOfOthers);
    // One lookup after the other comes with other values of the same fields. False: these are others.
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
    // To the lowest key that is allowed and not below this one.
    Lift lift(byte *key) const;
    // Cheaper than `lift`. May read 7 bytes behind the key.
    bool allows(const byte *key) const;
    // What `allows` comes to for those keys of one leaf that lie between the first and the last one. False: only that
    // can tell.
    bool makeTests(const Table &keys, std::vector<Table::Test> &tests) const;
    // The key lies before the first one, by the fields that have only one value.
    bool isBefore(const byte *key) const { return memcmp(key, firstKey(), singleBytes) < 0; }
    unsigned version() const { return numStarts; } // others when the conditions are others
    // The last key up to which all are allowed, from an allowed one on. `room` is for one that is made.
    const byte *findStretchEnd(const byte *key, byte *room) const;
    // All that it allows lies between two keys, as for the lookup of one value.
    bool isOneStretch() const { return oneStretch; }
    // These. Else, too, it allows none before the first and behind the last one.
    const byte *firstKey() const { return stretch.data(); }
    const byte *lastKey() const { return stretch.data() + keyedSize; }
    // The first `length` bytes, when only one value of them is allowed.
    bool isSingleValue(size32_t offset, size32_t length, byte *out) const;
    bool isWildAtFirst() const { return oneStretch ? !keyEnd : conditions[0].offset; }
    size32_t keySize() const { return keyedSize; }

private:
    struct Condition // on the bytes of one field
    {
        size32_t offset, size;
        size32_t ranges, numRanges; // in `values`: lowest and highest value of each, ascending
        uint64_t least, most;       // of one range of up to 8 bytes, as numbers; else `least` is above `most`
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
    size32_t keyEnd = 0;      // of the last condition's field
    size32_t singleBytes = 0; // at the start of a key, which have only one value
    bool oneStretch = true;
    std::vector<byte> stretch; // the first key and the last one
    uint64_t stretchForm = 0;  // of the ranges that it was made of; 0: of others

    // Else
    bool allowsNothing = false;
    std::vector<Condition> conditions;
    std::vector<byte> values; // keeps its size from filter to filter; ends with 7 bytes that `numberOf` may read
    size32_t usedValues = 0;
};

} // namespace keyfile
