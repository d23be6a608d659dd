#pragma once

#include <cstddef>
#include <string>
#include <string_view>

/// Finds the name that somebody probably meant when writing another one. Letter case does not matter.
class MeantName
{
public:
    explicit MeantName(std::string_view written);
    /// Compares a name that exists. The closest one wins.
    void compare(std::string_view name);
    bool exists() const { return isKnown; }               ///< one of the names is the written one
    std::string_view queryMeant() const { return meant; } ///< empty: no name is similar, or one is the written one
    /// Returns the written name, followed by the meant one if there is any, as in "prot; did you mean port?".
    std::string describe() const;

private:
    std::string_view written, meant;
    size_t least; // slips of a name that is too different
    bool isKnown = false;
};
