#include "platform/runtime/rowcopier.h"
#include "platform/core/buffer.h"
#include "platform/runtime/rowwriter.h"

#include <algorithm>
#include <optional>

// ---- Copies --------------------------------------------------------------------------------------------------------

static bool isUnsigned(const RtlFieldType &type)
{
    return (type.kind == RtlTypeKind::integer || type.kind == RtlTypeKind::bigInteger) && !type.isSigned;
}

/// Where the bytes of a value lie in those of a wider type that is zero elsewhere; NotFound when they differ.
static size32_t placeWithin(const RtlFieldType &to, const RtlFieldType &from)
{
    if (to.text == from.text && from.size && from.kind != RtlTypeKind::dataset)
        return 0;
    if (to.size < from.size)
        return NotFound;
    if (isUnsigned(to) && isUnsigned(from))
        return to.kind == RtlTypeKind::bigInteger ? to.size - from.size : 0;
    const bool isDecimal = to.kind == RtlTypeKind::decimal && from.kind == RtlTypeKind::decimal;
    if (isDecimal && to.isSigned == from.isSigned && to.digits >= from.digits && to.precision == from.precision)
        return to.size - from.size;
    return NotFound;
}

bool RtlRowCopier::add(const RtlField &to, unsigned row, const RtlRecord &from, unsigned field)
{
    const RtlField &source = from.queryField(field);
    const size32_t within = placeWithin(to.type, source.type), size = source.type.size;
    if (within == NotFound)
        return false;
    memset(image.data() + to.delta, 0, to.type.size);
    const bool isFixed = !source.anchor, isSwapped = to.type.kind != source.type.kind;
    const size32_t at = isFixed ? source.delta : 0, target = to.delta + within;
    if (Copy *last = copies.empty() ? nullptr : &copies.back();
        last && last->row == row && last->isFixed && isFixed && !last->isSwapped && !isSwapped &&
        last->at + last->size == at && last->to + last->size == target)
        last->size += size;
    else
        copies.push_back({from, row, field, isFixed, isSwapped, at, target, size});
    return true;
}

size32_t RtlRowCopier::write(ARowBuilder &out, const void *const *rows) const
{
    const auto size = size32_t(image.size());
    byte *row = out.need(size, "row");
    memcpy(row, image.data(), size);
    for (const Copy &copy : copies) {
        const byte *from = static_cast<const byte *>(rows[copy.row]);
        from += copy.isFixed ? copy.at : copy.from.offsetOf(from, copy.field);
        if (copy.isSwapped)
            std::reverse_copy(from, from + copy.size, row + copy.to);
        else
            memcpy(row + copy.to, from, copy.size);
    }
    return size;
}

// ---- Fields by their names -----------------------------------------------------------------------------------------

size32_t RtlFieldSources::convert(ARowBuilder &out, const RtlRecord &output, Row first, Row second)
{
    const Row rows[] = {first, second};
    if (sources.empty())
        find(output, rows);
    if (!copier.isEmpty()) {
        const void *const values[] = {first.row, second.row};
        return copier.write(out, values);
    }
    const RtlDynRow firstView(*first.record, first.row);
    std::optional<RtlDynRow> secondView;
    if (second.record)
        secondView.emplace(*second.record, second.row);
    RtlRowWriter writer(out, output);
    for (const Source &source : sources) {
        const RtlDynRow &from = source.row == 1 ? *secondView : firstView;
        if (source.row == NotFound)
            writer.skip();
        else if (source.run.count)
            writer.putRun(from, source.run);
        else
            writer.putField(from.queryRecord().typeOf(source.field), from.queryField(source.field));
    }
    return writer.finish();
}

void RtlFieldSources::find(const RtlRecord &output, const Row *rows)
{
    sources.reserve(output.countFields());
    for (unsigned i = 0; i < output.countFields(); ++i) {
        Source source{NotFound, NotFound, {}};
        for (unsigned row = 0; row < 2 && rows[row].record && source.row == NotFound; ++row)
            if ((source.field = rows[row].record->findField(output.nameOf(i))) != NotFound)
                source.row = row;
        if (source.row != NotFound) {
            const RtlRecord &from = *rows[source.row].record;
            const RtlFieldType &type = from.typeOf(source.field);
            if (type.text == output.typeOf(i).text && type.kind != RtlTypeKind::dataset) {
                Source *last = sources.empty() ? nullptr : &sources.back();
                if (last && last->row == source.row && last->run.count &&
                    last->field + last->run.count == source.field) {
                    last->run = from.runOf(last->field, last->run.count + 1);
                    continue;
                }
                source.run = from.runOf(source.field, 1);
            }
        }
        sources.push_back(source);
    }
    if (output.getFixedSize())
        findCopies(output, rows);
}

void RtlFieldSources::findCopies(const RtlRecord &output, const Row *rows)
{
    RtlRowCopier found(output);
    unsigned field = 0;
    for (const Source &source : sources)
        for (unsigned i = 0; i < std::max(source.run.count, 1u); ++i, ++field)
            if (source.row != NotFound &&
                !found.add(output.queryField(field), source.row, *rows[source.row].record, source.field + i))
                return;
    copier = std::move(found);
}
