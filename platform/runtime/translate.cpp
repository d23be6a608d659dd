// Translates rows of one layout to another. What to do with each field is found out once, when the translator is made.
// Neighbouring fields that stay the same are copied together.

#include "platform/runtime/translate.h"
#include "platform/core/buffer.h"
#include "platform/core/text.h"
#include "platform/observe/log.h"
#include "platform/runtime/basics.h"
#include "platform/runtime/filterconvert.h"
#include "platform/runtime/rowwriter.h"
#include "platform/runtime/transform.h"
#include <vector>

namespace {

// Turns stored rows, and filters on expected fields, into the form that the other layout needs. A
// RecordTranslator compares two records once and keeps a list of steps in the order of the wanted
// fields; its translate methods then replay these steps for a row. The mutually recursive
// isConvertible checks decide whether that can work, and a mismatch is only recorded at first, so
// it can be asked for before a row is translated. The KeyTranslator goes the other way, from
// expected fields to stored ones, and looks up the field when a filter is passed in. Neither
// changes its own state after construction.
bool isConvertible(const RtlFieldType &to, const RtlFieldType &from);

// A wanted field without a stored counterpart is no obstacle, because it gets a default or comes
// from the callback. Extra stored fields are not looked at.
bool isConvertible(const RtlRecord &to, const RtlRecord &from)
{
    for (unsigned i = 0; i < to.countFields(); i++) {
        unsigned source = from.findField(to.queryField(i), i);
        if (source != NotFound && !isConvertible(to.typeOf(i), from.typeOf(source)))
            return false;
    }
    return true;
}

bool isConvertible(const RtlFieldType &to, const RtlFieldType &from)
{
    // Nested rows are judged field by field, so they may differ in the same ways as the outer
    // ones.
    if (to.hasRows() && from.hasRows())
        return isConvertible(*to.child->queryTypeInfo(), *from.child->queryTypeInfo());
    if (to.text == from.text)
        return true;
    // Two data types whose texts differ still pass, but data never pairs with a number or a text.
    if (to.kind == RtlTypeKind::data || from.kind == RtlTypeKind::data)
        return to.kind == from.kind;
    return (to.isNumber() || to.isText()) && (from.isNumber() || from.isText());
}

class RecordTranslator : public CInterfaceOf<IDynamicTransform>
{
public:
    RecordTranslator(const RtlRecord &stored, const RtlRecord &wanted)
        : storedFormat(stored.queryFormat()), wantedFormat(wanted.queryFormat()), stored(stored), wanted(wanted),
          possible(isConvertible(wanted, stored))
    {
        for (unsigned i = 0; i < wanted.countFields(); i++)
            addField(i);
        // One copy step with equal field counts can only be the whole stored row. Wanted a, b from
        // stored a, b, c is also a single step, but 2 is not 3, so translation stays needed.
        needed =
            !(steps.size() == 1 && steps[0].action == Action::copy && stored.countFields() == wanted.countFields());
        // A dataset found in the stored row becomes a convert step even if nothing differs, so
        // equal layouts are recognised here and not by their steps.
        needed = needed && strcmp(stored.queryLayout(), wanted.queryLayout());
        // addField compares field by field and cannot notice that the stored key has more fields
        // than the wanted one.
        keyedChange = keyedChange || stored.countKeyedFields() != wanted.countKeyedFields();
        // The serialized layout must itself report no datasets, or this constructor would call
        // itself without end.
        if (wanted.hasDatasets())
            diskForm.take(new RecordTranslator(stored, *wantedFormat->querySerializedDiskMeta()->queryTypeInfo()));
    }

    bool isPossible() const override { return possible; }
    bool isNeeded() const override { return needed; }
    bool changesKeyedFields() const override { return keyedChange; }
    bool addsMissingFields() const override { return addsMissing; }
    const RtlRecord &queryStored() const override { return stored; }

    void describe() const override
    {
        DBGLOG("Record translation from {%s} to {%s}%s", stored.queryLayout(), wanted.queryLayout(),
               !possible ? ": not possible"
               : needed  ? ""
                         : ": not needed");
        for (const Step &step : steps) {
            const char *name = wanted.nameOf(step.field);
            switch (step.action) {
            case Action::copy:
                DBGLOG("  %u fields from %s on are copied", step.span.count, name);
                break;
            case Action::convert:
                DBGLOG("  %s is converted from %s to %s", name, stored.typeOf(step.source).queryText(),
                       wanted.typeOf(step.field).queryText());
                break;
            case Action::callback:
                DBGLOG("  %s is a virtual field", name);
                break;
            case Action::skip:
                DBGLOG("  %s gets its default", name);
                break;
            }
        }
    }

    size32_t translate(ARowBuilder &out, IVundDiskCallback &callback, const byte *row) const override
    {
        // Thrown before the writer exists, so nothing has been put into `out`.
        if (!possible)
            throwTranslationError(stored, wanted, "");
        RtlDynRow view(stored, row);
        RtlRowWriter writer(out, wanted);
        // Steps do not tell the writer where to write. They must cover the wanted fields in order
        // and without gaps, which is why even a default needs its skip.
        for (const Step &step : steps) {
            switch (step.action) {
            case Action::copy:
                writer.putSpan(view, step.span);
                break;
            case Action::convert:
                writer.putField(stored.typeOf(step.source), view.queryField(step.source));
                break;
            case Action::callback:
                // The callback gets the address of the stored row, not of the one being built.
                putVirtual(writer, wanted.queryField(step.field).virtualKind, callback, row);
                break;
            case Action::skip:
                writer.skip();
                break;
            }
        }
        return writer.finish();
    }
    size32_t translate(MemoryBuffer &out, IVundDiskCallback &callback, const byte *row) const override
    {
        if (diskForm)
            return diskForm->translate(out, callback, row);
        // If a row fails halfway, the buffer is cut back to this length, so it holds whole rows
        // only. The builder is local to the try block and is gone before the handler does that.
        unsigned start = out.length();
        try {
            RtlBufferRowBuilder builder(out);
            size32_t size = translate(builder, callback, row);
            builder.finish(size);
            return size;
        } catch (...) {
            out.setLength(start);
            throw;
        }
    }

private:
    enum class Action : byte
    {
        copy, // `span`
        convert,
        callback,
        skip
    };
    struct Step
    {
        Action action;
        // `field` is the first wanted field of the step. `source` is the first stored one, or
        // NotFound for callback and skip.
        unsigned field, source;
        RtlFieldSpan span;
    };

    void addField(unsigned i)
    {
        const RtlField &field = wanted.queryField(i);
        unsigned source = stored.findField(field, i);
        Action action;
        if (source == NotFound) {
            action = field.virtualKind == RtlVirtual::none ? Action::skip : Action::callback;
            addsMissing = addsMissing || action == Action::skip;
        } else {
            bool same = field.type.text == stored.typeOf(source).text && field.type.kind != RtlTypeKind::dataset;
            action = same ? Action::copy : Action::convert;
        }
        // This has to come before the merging below, which returns early. With the wanted key a, b
        // and stored fields a, x, b, field b is a plain copy, but its source 2 is not 1, so the
        // key has changed.
        if (i < wanted.countKeyedFields() && (action != Action::copy || source != i))
            keyedChange = true;
        if (action == Action::copy && !steps.empty()) {
            Step &last = steps.back();
            // Wanted fields arrive in order, so only the stored side is checked for being
            // adjacent. With stored a, b, c, d and wanted a, b, d, field b extends the step
            // because 0 + 1 is 1, and d starts a new one because 0 + 2 is not 3.
            if (last.action == Action::copy && last.source + last.span.count == source) {
                last.span = stored.spanOf(last.source, last.span.count + 1);
                return;
            }
        }
        steps.push_back({action, i, source, action == Action::copy ? stored.spanOf(source, 1) : RtlFieldSpan()});
    }
    // Any kind other than the two positions is written as the logical file name, so a further kind
    // would need its own branch.
    static void putVirtual(RtlRowWriter &out, RtlVirtual kind, IVundDiskCallback &callback, const byte *row)
    {
        if (kind == RtlVirtual::fileposition) {
            out.put(callback.getFilePosition(row));
        } else if (kind == RtlVirtual::localfileposition) {
            out.put(callback.getLocalFilePosition(row));
        } else {
            const char *name = callback.queryLogicalFilename(row);
            out.put(std::string_view(name ? name : ""));
        }
    }

    // The records below are plain references. These links keep the formats they were taken from
    // alive as long as the translator.
    Linked<IOutputMetaData> storedFormat, wantedFormat;
    const RtlRecord &stored, &wanted;
    std::vector<Step> steps;
    bool possible, needed = true, keyedChange = false, addsMissing = false;
    Owned<RecordTranslator> diskForm; // used if rows have datasets and are written into buffers
};

class KeyTranslator : public CInterfaceOf<IKeyTranslator>
{
public:
    KeyTranslator(const RtlRecord &stored, const RtlRecord &expected)
        : storedFormat(stored.queryFormat()), expectedFormat(expected.queryFormat()), stored(stored), expected(expected)
    {
    }

    // The new set replaces the old one only at the end, so `filters` is unchanged if one of them
    // throws.
    void translate(RowFilter &filters) const override
    {
        RowFilter translated;
        for (unsigned i = 0; i < filters.numFilters(); i++)
            if (const IFieldFilter *filter = translate(filters.queryFilter(i)))
                translated.addFilter(filter);
        filters = std::move(translated);
    }
    const IFieldFilter *translate(const IFieldFilter *filter) const override
    {
        // The field number of a filter counts in the expected record, and the result must count in
        // the stored one.
        const RtlField &field = expected.queryField(filter->getField());
        unsigned target = stored.findField(field, filter->getField());
        if (target == NotFound) {
            if (field.virtualKind != RtlVirtual::none)
                throwErrorf(RtlErrBadFilter, "Field filter: virtual field %s has no stored values", field.name.c_str());
            // The default is the same for all rows, so one test decides for all of them. If it is
            // 0, a filter for 0 is dropped, and one for 5 becomes a filter that no row passes.
            const byte *missing = expected.queryDefaultRow() + field.defaultAt;
            return filter->matches(missing) ? nullptr : createEmptyFilter(stored, 0);
        }
        // A wild filter compares nothing, so it is handled before the check of the order and works
        // between any two types.
        if (filter->isWild())
            return createWildFilter(stored, target);
        const RtlFieldType &to = stored.typeOf(target);
        // Numbers are in another order than their texts.
        bool keepsOrder = (to.isNumber() && field.type.isNumber()) || to.kind == field.type.kind;
        // Rows may be converted between numbers and texts, but ranges may not: 2 is less than 10,
        // while "10" sorts before "2".
        if (!keepsOrder)
            throwTranslationError(stored, expected, "");
        return convertFilter(*filter, field.type, stored, target);
    }

private:
    Linked<IOutputMetaData> storedFormat, expectedFormat;
    const RtlRecord &stored, &expected;
};

} // namespace

IDynamicTransform *createRecordTranslator(const RtlRecord &stored, const RtlRecord &wanted)
{
    return new RecordTranslator(stored, wanted);
}

IKeyTranslator *createKeyTranslator(const RtlRecord &stored, const RtlRecord &expected)
{
    return new KeyTranslator(stored, expected);
}

void throwTranslationError(const RtlRecord &stored, const RtlRecord &expected, const char *file)
{
    throwErrorf(RtlErrLayoutMismatch,
                "Layout of file %s does not match what the query expects (stored: %s, expected: %s)", file,
                stored.queryLayout(), expected.queryLayout());
}
