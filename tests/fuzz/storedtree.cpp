// Trees in their binary form, and the layouts of rows that come with files.

#include "platform/core/buffer.h"
#include "platform/runtime/layout.h"
#include "platform/runtime/meta.h"
#include "platform/tree/xml.h"
#include "tests/fuzz/fuzz.h"

int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    MemoryBuffer in(size, data);
    Owned<IPropertyTree> tree;
    // A call that succeeds can still give no tree, so the pointer is tested too.
    if (reads([&] { tree.take(deserializePTree(in)); }) && tree) {
        MemoryBuffer written, again;
        serializePTree(tree.get(), written);
        // Outside reads on purpose of the check: what was just written has to be readable again.
        Owned<IPropertyTree> back(deserializePTree(written));
        serializePTree(back.get(), again);
        // The two writings are compared with each other, not with the input.
        MUST_HOLD(asText(written.toByteArray(), written.length()) == asText(again.toByteArray(), again.length()));
        StringBuffer text;
        toXML(tree.get(), text);
    }

    // The copy adds the ending zero that c_str needs. A zero byte within the input ends the layout
    // early.
    std::string layout(asText(data, size));
    Owned<IOutputMetaData> meta;
    if (reads([&] { meta.take(createRecordMeta(layout.c_str())); })) {
        // The text made from a layout must itself be a valid layout and give the same text again.
        Owned<IOutputMetaData> same(createRecordMeta(rtlLayoutText(meta.get())));
        MUST_HOLD(!strcmp(rtlLayoutText(meta.get()), rtlLayoutText(same.get())));
    }
    return 0;
}
