#pragma once

// Rows and conditions of one layout for readers that expect another. Fields are matched by name, ignoring case.

#include "platform/core/refcount.h"
#include "platform/core/types.h"

class ARowBuilder;
class MemoryBuffer;
class RowFilter;
class RtlRecord;
struct IFieldFilter;
struct IVundDiskCallback;

// Numbers, texts and datasets convert among themselves, numbers also from and to text; a data or dataset field against
// anything else cannot be translated. Missing fields get defaults, virtual fields come from the callback.
struct IDynamicTransform : IInterface // immutable, shared by readers
{
    virtual bool isPossible() const = 0;
    virtual bool isNeeded() const = 0;
    virtual bool changesKeyedFields() const = 0;
    virtual bool addsMissingFields() const = 0; // virtual fields do not count
    virtual void describe() const = 0;          // into the log
    virtual const RtlRecord &queryStored() const = 0;
    virtual size32_t translate(ARowBuilder &, IVundDiskCallback &, const byte *row) const = 0;
    virtual size32_t translate(MemoryBuffer &out, IVundDiskCallback &,
                               const byte *row) const = 0; // disk form, appended
};
[[nodiscard]] IDynamicTransform *createRecordTranslator(const RtlRecord &stored,
                                                        const RtlRecord &wanted); // new reference, never null

// Conditions on expected fields become conditions on the stored ones. One on a field that the stored rows lack is
// tested against the default: it goes, or becomes one that accepts nothing. Ranges shrink to what the stored type can
// hold. 3105 for virtual fields.
struct IKeyTranslator : IInterface
{
    virtual void translate(RowFilter &) const = 0;
    virtual const IFieldFilter *translate(const IFieldFilter *) const = 0; // new reference; null: it always holds
};
IKeyTranslator *createKeyTranslator(const RtlRecord &stored, const RtlRecord &expected);

[[noreturn]] void throwTranslationError(const RtlRecord &stored, const RtlRecord &expected, const char *file);
