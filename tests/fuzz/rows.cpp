/*
 * Puts one row through what a query may do with it: writing it as XML and JSON, comparing and
 * hashing its fields, and converting it to another layout. Each step may be refused by an
 * exception without stopping those after it.
 */
#include "tests/fuzz/rows.h"

#include "platform/core/buffer.h"
#include "platform/formats/rowtext.h"
#include "platform/runtime/basics.h"
#include "platform/runtime/record.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/runtime/rowwriter.h"
#include "platform/runtime/serialize.h"

void useRow(IOutputMetaData &meta, const void *row)
{
    unsigned length;
    char *text;
    // The text is set only if the conversion succeeded; after an exception there is nothing to
    // free.
    if (reads([&] { convertRowToXML(length, text, meta, row, 0); }))
        free(text);
    if (reads([&] { convertRowToJSON(length, text, meta, row, 0); }))
        free(text);

    RtlDynRow view(*meta.queryTypeInfo(), row);
    for (unsigned i = 0; i < view.queryRecord().countFields(); ++i) {
        const RtlFieldType &type = view.queryRecord().typeOf(i);
        const byte *value = view.queryField(i);
        if (!type.hasRows())
            reads([&] {
                MUST_HOLD(type.compare(value, value) == 0);
                type.hash(value, 0);
            });
    }
    // Shares field names with fuzzedLayout but gives many of them other types, so values really
    // have to be converted: id goes from a number to a string.
    static Owned<IOutputMetaData> other(
        createRecordMeta("string id; unsigned2 name; inline{string x; inline{string2 a} inner} points; int8 money; "
                         "string3 r; decimal3_0 s; inline{unsigned1 k; real8 v} pairs"));
    MemoryBuffer converted;
    reads([&] {
        RtlBufferRowBuilder builder(converted);
        builder.finish(rtlConvertRow(builder, other.get(), &meta, row));
    });
}
