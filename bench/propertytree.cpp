// Reading and writing a request of 1 MB with short fields, against Expat alone on the same text.

#include "bench/report.h"
#include "platform/core/clock.h"
#include "platform/tree/xml.h"

#include <algorithm>
#include <cstdlib>

#include <expat.h>

namespace {

StringBuffer makeRequest()
{
    StringBuffer request("<search>");
    for (unsigned row = 0; request.length() < 1000000; ++row)
        request.appendFormat("<Row><id>%u</id><name>name%u</name><city>Oslo</city><age>%u</age></Row>", row, row * 7919,
                             row % 90);
    return request.append("</search>");
}

void parseAlone(const StringBuffer &text)
{
    XML_Parser parser = XML_ParserCreate(nullptr);
    if (XML_Parse(parser, text.text(), int(text.length()), true) != XML_STATUS_OK)
        abort();
    XML_ParserFree(parser);
}

void readAndWrite(const StringBuffer &text)
{
    Owned<IPropertyTree> tree(createPTreeFromXMLString(text.length(), text.text(), ipt_fast, ptr_ignoreWhiteSpace));
    StringBuffer written;
    toXML(tree.get(), written, 0, ptw_oneLine);
    if (written.length() != text.length())
        abort();
}

} // namespace

int main()
{
    StringBuffer request = makeRequest();
    // Shared machines disturb single runs: the fastest of each, taken in turn, compare the work itself.
    uint64_t alone = UINT64_MAX, tree = UINT64_MAX;
    for (int run = 0; run < 60; ++run) {
        ElapsedTimer timer;
        parseAlone(request);
        alone = std::min(alone, timer.elapsedNs());
        timer.restart();
        readAndWrite(request);
        tree = std::min(tree, timer.elapsedNs());
    }
    report("propertytree: read and write XML / Expat alone", double(tree) / double(alone), atMost, 3);
    return exitStatus();
}
