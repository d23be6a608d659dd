#include "platform/formats/xmlname.h"
#include "platform/runtime/conversions.h"
#include "platform/tree/markup.h"

static bool isNameCharacter(char c, bool first)
{
    bool isLetter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || byte(c) >= 0x80;
    return isLetter || (!first && ((c >= '0' && c <= '9') || c == '-' || c == '.'));
}

bool isXmlName(const char *name)
{
    if (!name || !*name)
        return false;
    bool isAscii = true;
    for (const char *at = name; *at; ++at) {
        if (!isNameCharacter(*at, at == name))
            return false;
        isAscii &= byte(*at) < 0x80;
    }
    std::string_view all(name);
    return isAscii || (rtlIsUtf8(size32_t(all.size()), name) && parsesAsXMLName(all));
}

StringBuffer &appendAsXmlName(StringBuffer &out, const char *name)
{
    if (isXmlName(name))
        return out.append(name);
    const char *at = name ? name : "";
    if (!*at || (*at >= '0' && *at <= '9'))
        out.append('_');
    for (; *at; ++at)
        out.append(isNameCharacter(*at, false) && byte(*at) < 0x80 ? *at : '_');
    return out;
}
