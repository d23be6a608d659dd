#include "platform/core/error.h"
#include "platform/store/catalogue.h"
#include "platform/store/planes.h"
#include "platform/tree/config.h"

static bool isValidName(const std::string &name)
{
    if (name.empty() || name.size() > 255)
        return false;
    for (char c : name)
        if (uint8_t(c) < 0x20 || c == 0x7F || strchr("/\\'\"<>[]*?", c))
            return false;
    for (size_t start = 0;;) {
        size_t end = name.find("::", start);
        std::string scope = name.substr(start, end == std::string::npos ? end : end - start);
        if (scope.empty() || scope[0] == ':' || scope == "." || scope == "..")
            return false;
        if (end == std::string::npos)
            return true;
        start = end + 2;
    }
}

void CDfsLogicalFileName::set(const char *text, bool removeForeign, bool allowOsPath)
{
    if (!text)
        text = "";
    osPath = allowOsPath && strchr(text, '/');
    if (osPath) {
        name = text;
        valid = true;
        return;
    }
    if (*text == '~')
        ++text;
    if (removeForeign && beginsWithNoCase(text, "foreign::"))
        if (const char *store = strstr(text + strlen("foreign::"), "::"))
            text = store + 2;
    StringBuffer lower(text);
    lower.toLowerCase();
    name.assign(lower.text(), lower.length());
    valid = isValidName(name);
}

bool CDfsLogicalFileName::setChecked(const char *text)
{
    set(text);
    return valid;
}

bool CDfsLogicalFileName::namesOtherStore() const { return !osPath && name.compare(0, 9, "foreign::") == 0; }
bool CDfsLogicalFileName::namesRemoteStorage() const { return !osPath && name.compare(0, 8, "remote::") == 0; }

static const char *queryLastScope(const char *name)
{
    while (const char *separator = strstr(name, "::"))
        name = separator + 2;
    return name;
}

StringBuffer &CDfsLogicalFileName::getPartMask(StringBuffer &out, unsigned) const
{
    for (const char *c = queryLastScope(name.c_str()); *c; ++c)
        out.append(*c == '%' ? "%%" : StringBuffer(1, c).text());
    return out.append(".%p-of-%n");
}

StringBuffer &CDfsLogicalFileName::makeFullnameQuery(StringBuffer &out, DfsBranch branch, bool absolute) const
{
    out.append(absolute ? "/" : "").append(branch == DXB_SuperFile ? "Files/SuperFile[@name=" : "Files/File[@name=");
    return appendPathValue(out, name.c_str()).append(']');
}

StringBuffer &getLFNDirectoryUsingBaseDir(StringBuffer &out, const char *name, const char *baseDir)
{
    CDfsLogicalFileName logical;
    if (!logical.setChecked(name))
        throwErrorf(4123, "Logical name %s invalid", name ? name : "");
    out.append(baseDir);
    addPathSeparator(out);
    const char *scope = logical.get();
    while (const char *end = strstr(scope, "::")) {
        out.append(end - scope, scope).append('/');
        scope = end + 2;
    }
    return out;
}

bool makeSinglePhysicalPartName(const char *name, StringBuffer &out, bool allowPath, bool &wasDFS, const char *baseDir)
{
    wasDFS = !allowPath || (name && strstr(name, "::"));
    if (!wasDFS) {
        out.append(name);
        return name && *name;
    }
    CDfsLogicalFileName logical;
    if (!logical.setChecked(name)) {
        if (!allowPath)
            throwErrorf(4123, "Logical name %s invalid", name ? name : "");
        return false;
    }
    StringBuffer base(baseDir);
    if (base.isEmpty()) {
        StringBuffer planeName;
        if (getDefaultStoragePlane(planeName))
            Owned<IPropertyTree>(getStoragePlane(planeName.text()))->readText("@directory", base);
        if (base.isEmpty())
            base.append(getDataDirectory(0).c_str());
    }
    // The file has a single part, so its path is known without a descriptor.
    getLFNDirectoryUsingBaseDir(out, name, base.text());
    out.append(queryLastScope(logical.get())).append(".1-of-1");
    return true;
}
