#pragma once

#include "platform/core/misspelt.h"
#include "platform/core/optionvalue.h"

#include <map>
#include <string>
#include <string_view>

/// What the configuration may say in one place. Whatever it says besides is refused, so that nobody relies on an option
/// that was not understood.
struct OptionForm
{
    enum Kind
    {
        Value,   // can also be a list of texts
        Section, // has options of its own
        Entries  // is a list of sections, or a single one
    };
    struct IgnoreCase
    {
        using is_transparent = void;
        bool operator()(std::string_view left, std::string_view right) const;
    };

    Kind kind = Value;
    OptionType type = OptionType::Text;
    OptionRange range = {};
    std::map<std::string, OptionForm, IgnoreCase> names = {}; // of the section, or of each entry

    const OptionForm *find(std::string_view name) const; // null: there is no such name here
    /// Returns the form at the end of a path such as "storage/Plane", which is added if it does not exist.
    OptionForm &add(std::string_view path, Kind kind, OptionType type = OptionType::Text);
    MeantName compare(std::string_view name) const; // with those here
    /// Returns what the value should be, or an empty text if it is right.
    std::string refuseValue(const char *text) const;
    /// Says where an unknown name belongs, or which one was meant. `place` is a part of this form, called `placeName`.
    std::string describeUnknown(std::string_view name, const OptionForm &place, std::string_view placeName) const;
};
