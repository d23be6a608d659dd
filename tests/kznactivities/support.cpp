#include "tests/kznactivities/support.h"
#include "platform/streams/rowallocators.h"
#include "tests/kit/context.h"

std::string AgentActivities::toBytes(const std::string &text, bool grouped)
{
    static const QueryOptions options;
    Owned<TestContext> memory(new TestContext(options));
    Owned<IEngineRowAllocator> allocator(memory->getRowAllocatorEx(stored.layout.get(), 1, 0));
    quirnmem::RowArray rows;
    parseRows(rows, *allocator, text);
    std::string bytes;
    for (size_t i = 0; i < rows.length(); ++i) {
        if (const void *row = rows.item(i))
            bytes.append(static_cast<const char *>(row), stored.layout->getRecordSize(row));
        if (grouped && rows.item(i))
            bytes += char(i + 1 == rows.length() || !rows.item(i + 1));
    }
    return bytes;
}

std::string AgentActivities::describe(IMessageResult &reply, IOutputMetaData &meta)
{
    unsigned length;
    const auto *header = static_cast<const QuirnPacketHeader *>(reply.getMessageHeader(length));
    if (header->activityId == QUIRN_LIMIT_EXCEEDED)
        return "LIMIT";
    const bool isSerialized = meta.getMetaFlags() & MDFneedserializedisk;
    const bool isBytes = meta.getFixedSize() && !isSerialized;
    Owned<IOutputMetaData> firstField(createRecordMeta("unsigned4 id")); // stands in front of child rows
    Owned<IMessageUnpackCursor> cursor(reply.getCursor(request.rowManager.get()));
    std::string text;
    while (!cursor->atEOF()) {
        size32_t size = meta.getFixedSize();
        if (!isBytes)
            memcpy(&size, cursor->getNextLength(), sizeof(size));
        quirnmem::OwnedRow row(cursor->getNext(int(size)));
        text += text.empty() ? "" : "; ";
        appendRow(text, isSerialized ? *firstField : meta, row.get());
    }
    return text;
}
