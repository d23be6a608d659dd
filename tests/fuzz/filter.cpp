// Conditions on fields, as other nodes send them. The first byte chooses the field's type.

#include "platform/runtime/filter.h"
#include "platform/runtime/meta.h"
#include "platform/runtime/record.h"
#include "tests/fuzz/fuzz.h"

#include <cstring>
#include <vector>

static std::string describe(const IFieldFilter &filter)
{
    StringBuffer text;
    return filter.describe(text).text();
}

int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    static const std::vector<Owned<IOutputMetaData>> formats = [] {
        std::vector<Owned<IOutputMetaData>> made;
        for (const char *type : {"int4", "unsigned1", "bigint8", "real4", "real8", "decimal9_3", "udecimal20_0",
                                 "string", "string4", "data", "data2", "bool"})
            made.emplace_back(createRecordMeta((std::string(type) + " f").c_str()));
        return made;
    }();
    if (!size || memchr(data, 0, size))
        return 0;
    const RtlRecord &record = *formats[data[0] % formats.size()]->queryTypeInfo();
    Owned<IFieldFilter> filter;
    if (!reads([&] { filter.take(createFieldFilter(record, std::string(asText(data + 1, size - 1)).c_str())); }))
        return 0;

    // Ranges are sorted and apart, and hold their own ends.
    for (unsigned i = 0; i < filter->getNumRanges(); ++i) {
        bool lowIncluded, highIncluded;
        const byte *low = filter->queryLow(i, lowIncluded), *high = filter->queryHigh(i, highIncluded);
        MUST_HOLD(!low || filter->matches(low) == lowIncluded);
        MUST_HOLD(!high || filter->matches(high) == highIncluded);
        MUST_HOLD(!low || !i || filter->compareWithRange(low, i - 1) > 0);
    }
    std::string text = describe(*filter);
    if (filter->getNumRanges()) {
        Owned<IFieldFilter> same(createFieldFilter(record, text.c_str()));
        MUST_HOLD(describe(*same) == text);
    }
    return 0;
}
