#pragma once

// Rows as the members of a JSON object. Used inside this library alone.

#include "platform/runtime/record.h"

// For records of single values with short names that do not nest. A name is written the same way in each row, so that
// is done once.
class JsonRecord
{
public:
    explicit JsonRecord(const RtlRecord &record);
    static bool canWrite(const RtlRecord &record);
    // Flags of the writers; `hasMembers`: of the object, so far.
    void append(const byte *row, unsigned flags, bool &hasMembers, StringBuffer &out) const;

private:
    class Gathered;
    struct Field
    {
        std::string start; // a comma, the name, and all up to the value; and more bytes, as it is copied in pieces
        size_t length;     // without those
        const RtlFieldType &type;

        char *begin(bool &hasMembers, Gathered &row, size_t roomForValue) const;
    };
    std::vector<Field> fields;
};
