#include "kzn/kznactivities/csvlines.h"

#include "kzn/kznfile/resolvedfile.h"
#include "platform/formats/csv.h"
#include "platform/runtime/activities/disk.h"
#include "platform/runtime/hints.h"
#include "platform/tree/tree.h"
#include "platform/workunit/workunit.h"

#include <algorithm>

size32_t readMaxCsvRowSize(const IConstWorkUnit *workunit)
{
    constexpr int64_t defaultMb = 10, mostMb = 4095;
    const int64_t mb = workunit ? workunit->getOptionInt64("maxCsvRowSizeMb", defaultMb) : defaultMb;
    return size32_t(std::clamp<int64_t>(mb, 1, mostMb) << 20);
}

void initSplitter(CSVSplitter &splitter, unsigned maxColumns, ICsvParameters *parameters, const IResolvedFile *file)
{
    const IPropertyTree *properties = file ? file->queryProperties() : nullptr;
    auto property = [&](const char *name) { return properties ? properties->queryAttribute(name) : nullptr; };
    splitter.init(maxColumns, parameters, property("@csvQuote"), property("@csvSeparate"), property("@csvTerminate"),
                  property("@csvEscape"));
}

const RtlRecord *queryCsvFields(IHVundCsvReadArg &helper)
{
    return helper.getFlags() & VDRcolumnsinorder ? helper.queryOutputMeta()->queryTypeInfo() : nullptr;
}
