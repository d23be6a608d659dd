#include "platform/runtime/jsonrecord.h"
#include "platform/core/text.h"
#include "platform/runtime/conversions.h"
#include "platform/runtime/scalar.h"
#include "platform/runtime/xmlwriter.h"
#include <algorithm>
#include <cmath>

bool JsonRecord::canWrite(const RtlRecord &record)
{
    for (unsigned i = 0; i < record.countFields(); i++)
        if (!record.typeOf(i).isSingle() || strchr(record.nameOf(i), '.'))
            return false;
    return true;
}

static bool isQuoted(const RtlFieldType &type) { return type.isText() || type.kind == RtlTypeKind::data; }

JsonRecord::JsonRecord(const RtlRecord &record)
{
    for (const RtlField &field : record.queryFields())
        fields.push_back({",\"" + field.name + (isQuoted(field.type) ? "\": \"" : "\": "), field.type});
}

// Behind a comma unless it is the first of its object
inline StringBuffer &JsonRecord::Field::begin(bool &hasMembers, StringBuffer &out) const
{
    const size_t comma = std::exchange(hasMembers, true) ? 0 : 1;
    return out.append(name.size() - comma, name.data() + comma);
}

static StringBuffer &appendText(std::string_view text, StringBuffer &out)
{
    const size_t plain = plainJSONLength(text.size(), text.data());
    out.append(plain, text.data());
    if (plain == text.size())
        return out;
    text.remove_prefix(plain);
    if (rtlIsUtf8(text.size(), text.data()))
        return encodeJSON(text.size(), text.data(), out);
    StringBuffer converted;
    rtlToUtf8(converted, text.size(), text.data());
    return encodeJSON(converted.length(), converted.text(), out);
}

void JsonRecord::append(const byte *value, unsigned flags, bool &hasMembers, StringBuffer &out) const
{
    const bool keepsEmpty = !(flags & XWFopt);
    for (const Field &field : fields) {
        const RtlFieldType &type = field.type;
        const size32_t size = type.valueSize(value);
        if (type.isText()) {
            std::string_view text = type.getText(value);
            while ((flags & XWFtrim) && text.ends_with(' '))
                text.remove_suffix(1);
            if (keepsEmpty || !text.empty())
                appendText(text, field.begin(hasMembers, out)).append('"');
        } else if (type.kind == RtlTypeKind::data) {
            if (keepsEmpty || size != type.headerSize)
                type.appendText(value, field.begin(hasMembers, out)).append('"');
        } else if (type.kind == RtlTypeKind::real && !std::isfinite(rtlLoadReal(type, value))) {
            field.begin(hasMembers, out).append("null");
        } else {
            type.appendText(value, field.begin(hasMembers, out));
        }
        value += size; // fields stand one behind the other
    }
}
