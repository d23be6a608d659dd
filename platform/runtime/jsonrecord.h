#pragma once

// Rows as the members of a JSON object. Used inside this library alone.

#include "platform/runtime/record.h"

// For records of single values whose names do not nest. A name is written the same way in each row, so that is done
// once.
class JsonRecord
{
public:
    explicit JsonRecord(const RtlRecord &record);
    static bool canWrite(const RtlRecord &record);
    // Flags of the writers; `hasMembers`: of the object, so far.
    void append(const byte *row, unsigned flags, bool &hasMembers, StringBuffer &out) const;

private:
    struct Field
    {
        std::string name; // with a comma before it, and all up to the value
        const RtlFieldType &type;

        StringBuffer &begin(bool &hasMembers, StringBuffer &out) const;
    };
    std::vector<Field> fields;
};
