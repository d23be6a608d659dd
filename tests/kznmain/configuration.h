#pragma once
#include "kzn/kzn/process.h"
#include "platform/core/error.h"
#include "platform/tree/tree.h"
#include "platform/tree/xml.h"
#include "platform/udp/topology.h"
#include "tests/kit/errors.h"
#include <string>

/// Makes the configuration `<quirn ATTRIBUTES>CHILDREN</quirn>` the process's own, as if nothing had been read before.
inline void configure(const std::string &attributes, const std::string &children = "")
{
    std::string xml = "<quirn " + attributes + ">" + children + "</quirn>";
    topology.take(createPTreeFromXMLString(xml.c_str(), ipt_caseInsensitive | ipt_liveAttributes));
    numChannels = 0;
}
