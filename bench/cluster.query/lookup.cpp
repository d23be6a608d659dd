// Finds the row with the request's `id` in an index.
#include "platform/core/buffer.h"
#include <querylib.h>

static const RowFormat indexed("bigunsigned4 id; payload: string name; bigunsigned8 place @fileposition");
static const RowFormat found("unsigned4 id; string name");

struct Lookup : CVundArgOf<IHVundIndexReadArg>
{
    Lookup() : CVundArgOf(found) {}
    void onCreate(ICodeContext *ctx, IHVundArg *parent, MemoryBuffer *extra) override
    {
        CVundArgOf::onCreate(ctx, parent, extra);
        if (!extra)
            id = uint32_t(requestInt(ctx, "id"));
    }
    void serializeCreateContext(MemoryBuffer &out) override { out.append(id); }
    void readCreateContext(MemoryBuffer &in) override { in.read(id); }

    unsigned getFlags() override { return VIRnewfilters; }
    char *getFileName() override { return rtlCopyText("bench::rows"); }
    IOutputMetaData *queryDiskRecordSize() override { return indexed; }
    void createSegmentMonitors(IIndexReadContext *filters) override
    {
        const uint32_t key = __builtin_bswap32(id);
        const RtlRecord &record = *static_cast<IOutputMetaData *>(indexed)->queryTypeInfo();
        filters->append(FFnone, createValueFilter(record, 0, sizeof(key), &key));
    }
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        return found.write(out).put(indexed.read(row).getUInt(0)).put(indexed.read(row).getText(1)).finish();
    }
    size32_t mapOutputToInput(ARowBuilder &, const void *, unsigned) override { return 0; }

    uint32_t id = 0;
};

QUIRN_HELPER(2, Lookup)
QUIRN_RESULT(3, 0, "Row", found)
QUIRN_PROCESS("graph1")
