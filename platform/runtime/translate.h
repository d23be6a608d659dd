#pragma once

// Translates rows and conditions of one layout for readers that expect another. Fields are matched by name, and case is
// ignored.

#include "platform/core/refcount.h"
#include "platform/core/types.h"

class ARowBuilder;
class MemoryBuffer;
class RowFilter;
class RtlRecord;
struct IFieldFilter;
struct IVundDiskCallback;

// Numbers, texts and datasets can be converted within their kind, and numbers also from and to texts. A data or dataset
// field cannot be translated to or from anything else. Missing fields get their defaults, and virtual fields come from
// the callback.
struct IDynamicTransform : IInterface // immutable; shared by readers
{
    virtual bool isPossible() const = 0;
    virtual bool isNeeded() const = 0;
    virtual bool changesKeyedFields() const = 0;
    virtual bool addsMissingFields() const = 0; // virtual fields do not count
    virtual void describe() const = 0;          // writes a description to the log
    virtual const RtlRecord &queryStored() const = 0;
    virtual size32_t translate(ARowBuilder &, IVundDiskCallback &, const byte *row) const = 0;
    virtual size32_t translate(MemoryBuffer &out, IVundDiskCallback &,
                               const byte *row) const = 0; // appends the row in disk form
};
[[nodiscard]] IDynamicTransform *createRecordTranslator(const RtlRecord &stored,
                                                        const RtlRecord &wanted); // a new reference, never null

// Translates conditions on expected fields to conditions on stored ones. If the stored rows do not have the field, the
// condition is tested with the default value: it is then dropped, or replaced by one that accepts nothing. Ranges are
// cut to what the stored type can hold. Conditions on virtual fields fail with 3105.
struct IKeyTranslator : IInterface
{
    virtual void translate(RowFilter &) const = 0;
    // Returns a new reference, or null if the condition is always true.
    virtual const IFieldFilter *translate(const IFieldFilter *) const = 0;
};
IKeyTranslator *createKeyTranslator(const RtlRecord &stored, const RtlRecord &expected);

[[noreturn]] void throwTranslationError(const RtlRecord &stored, const RtlRecord &expected, const char *file);
