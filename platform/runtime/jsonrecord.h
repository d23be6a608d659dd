#pragma once

// Writes rows as the members of a JSON object. Only this library uses this header.

#include "platform/runtime/record.h"

// Works for records whose fields are single values with short names that do not nest. The names are prepared once, as
// they are the same in each row.
class JsonRecord
{
public:
    explicit JsonRecord(const RtlRecord &record);
    static bool canWrite(const RtlRecord &record);
    // `flags` are those of the writers. `hasMembers` tells whether the object has members already.
    void append(const byte *row, unsigned flags, bool &hasMembers, StringBuffer &out) const;

private:
    class Gathered;
    struct Field
    {
        // A comma, the name, and all else before the value; then some unused bytes, as it is copied in blocks.
        std::string start;
        size_t length; // without the unused bytes
        const RtlFieldType &type;

        char *begin(Gathered &row, size_t roomForValue) const;
    };
    std::vector<Field> fields;
};
