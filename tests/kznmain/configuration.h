#pragma once
#include "kzn/kzn/process.h"
#include "platform/core/error.h"
#include "platform/tree/tree.h"
#include "platform/tree/xml.h"
#include "platform/udp/topology.h"
#include <string>

/// Makes the configuration `<quirn ATTRIBUTES>CHILDREN</quirn>` the process's own, as if nothing had been read before.
inline void configure(const std::string &attributes, const std::string &children = "")
{
    std::string xml = "<quirn " + attributes + ">" + children + "</quirn>";
    topology.take(createPTreeFromXMLString(xml.c_str(), ipt_caseInsensitive | ipt_liveAttributes));
    numChannels = 0;
}

/// "CODE: MESSAGE" of what the call throws, or "" when it does not.
template <class Call> std::string errorOf(Call call)
{
    try {
        call();
        return "";
    } catch (IException *e) {
        Owned<IException> caught(e);
        StringBuffer text;
        return describeError(e, text).text();
    }
}
