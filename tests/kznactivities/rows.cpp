// The rows that agents build for their replies.

#include "kzn/kznactivities/rowoutput.h"
#include "kzn/kznqueue/localreplies.h"
#include "platform/runtime/record.h"
#include "platform/runtime/rowwriter.h"

#include <gtest/gtest.h>

TEST(RowsOfReplies, MayBeOfAnyLength)
{
    Owned<IOutputMetaData> meta(createRecordMeta("unsigned4 id; string name"));
    const CachedOutputMetaData format(meta.get());
    Owned<CDummyMessagePacker> output(new CDummyMessagePacker);
    OptimizedRowBuilder builder(nullptr, format, *output, nullptr);
    auto build = [&](unsigned id, unsigned length) {
        return RtlRowWriter(builder, *meta->queryTypeInfo()).put(id).put(std::string(length, char('a' + id))).finish();
    };
    const unsigned lengths[] = {3, 255, 0, 100000, 7};
    for (unsigned id = 0; id < std::size(lengths); ++id) {
        build(id, 20);
        EXPECT_EQ(builder.writeToOutput(0, false), 0u); // not wanted
        const size32_t size = build(id, lengths[id]);
        EXPECT_EQ(builder.writeToOutput(size, false), size);
    }

    output->data.setPosition(0);
    for (unsigned id = 0; id < std::size(lengths); ++id) {
        unsigned size, storedId, length;
        output->data.read(size).read(storedId).read(length);
        EXPECT_EQ(size, 8 + lengths[id]);
        EXPECT_EQ(storedId, id);
        ASSERT_EQ(length, lengths[id]);
        EXPECT_EQ(std::string(static_cast<const char *>(output->data.take(length)), length),
                  std::string(length, char('a' + id)));
    }
    EXPECT_EQ(output->data.remaining(), 0u);
}
