/*
 * Short ways between text and trees for the tests: the readers return an owned tree or raise an
 * error, and the writers return a string.
 */
#pragma once

#include "platform/core/error.h"
#include "platform/tree/json.h"
#include "platform/tree/xml.h"
#include "tests/kit/errors.h"

#include <string>

#include <gtest/gtest.h>

/* White space of layout is dropped by default, so a test about white space has to pass ptr_none. */
inline Owned<IPropertyTree> fromXML(const std::string &text, unsigned flags = ipt_none,
                                    PTreeReaderOptions options = ptr_ignoreWhiteSpace)
{
    return Owned<IPropertyTree>(createPTreeFromXMLString(unsigned(text.size()), text.data(), flags, options));
}
inline Owned<IPropertyTree> fromJSON(const std::string &text)
{
    return Owned<IPropertyTree>(createPTreeFromJSONString(unsigned(text.size()), text.data(), ipt_none, ptr_none));
}
inline std::string xmlOf(const IPropertyTree *tree, unsigned flags = 0)
{
    StringBuffer out;
    toXML(tree, out, 0, flags);
    /* Takes the length along, so that a zero byte can't cut the text short. */
    return {out.text(), out.length()};
}
inline std::string jsonOf(const IPropertyTree *tree, unsigned flags = 0)
{
    StringBuffer out;
    toJSON(tree, out, 0, flags);
    return {out.text(), out.length()};
}
