/*
 * Keeps the known options as nested maps and explains what is wrong with a name or a value. A form
 * is filled by add, which handles one part of the path per call; find looks at one level, while
 * describeUnknown searches everything below the form on which it is called.
 */
#include "platform/tree/optionform.h"

#include <algorithm>
#include <cctype>

bool OptionForm::IgnoreCase::operator()(std::string_view left, std::string_view right) const
{
    return std::lexicographical_compare(left.begin(), left.end(), right.begin(), right.end(),
                                        [](char a, char b) { return tolower(a) < tolower(b); });
}

const OptionForm *OptionForm::find(std::string_view name) const
{
    const auto found = names.find(name);
    return found == names.end() ? nullptr : &found->second;
}

OptionForm &OptionForm::add(std::string_view path, Kind kind, OptionType type)
{
    // Without a slash, `end` is npos, and substr takes the whole path. "storage/Plane" enters
    // "storage" here and "Plane" in the next call.
    const size_t end = path.find('/');
    OptionForm &next = names[std::string(path.substr(0, end))];
    if (end != path.npos) {
        // A form is a Value at first, but cannot stay one with names below it. Entries remain
        // Entries.
        if (next.kind == Value)
            next.kind = Section;
        return next.add(path.substr(end + 1), kind, type);
    }
    next.kind = kind;
    next.type = type;
    return next;
}

MeantName OptionForm::compare(std::string_view name) const
{
    MeantName meant(name);
    for (const auto &[known, form] : names)
        meant.compare(known);
    return meant;
}

std::string OptionForm::refuseValue(const char *text) const
{
    int64_t number = 0;
    double real;
    if (!*text) // says nothing
        return {};
    const char *wanted = parseOption(type, text, number, real);
    return wanted ? wanted : range.refuse(number);
}

/// Returns the sections that lead to the name, as in "expert" or "ACL/Access", or an empty text.
static std::string findPlace(const OptionForm &form, std::string_view name)
{
    for (const auto &[section, inner] : form.names) {
        if (inner.find(name))
            return section;
        // Each level puts its section in front, which gives "ACL/Access".
        if (const std::string below = findPlace(inner, name); !below.empty())
            return section + "/" + below;
    }
    return {};
}

std::string OptionForm::describeUnknown(std::string_view name, const OptionForm &place,
                                        std::string_view placeName) const
{
    const std::string written(name);
    // Tries the outermost level, then the sections, and at last similar names in `place` itself.
    if (&place != this && find(name))
        return written + " does not belong below " + std::string(placeName) +
               ": it is an option outside of all sections";
    if (const std::string other = findPlace(*this, name); !other.empty())
        return written + " belongs below " + other;
    return "there is no option " + place.compare(name).describe();
}
