/*
 * Turns a failed conversion of text to a packed decimal into an exception, so that callers have no
 * result to check.
 */
#include "platform/decimal/decimal.h"
#include "platform/core/error.h"
#include "platform/runtime/conversions.h"

void textToDecimal(void *target, unsigned length, unsigned precision, bool isSigned, unsigned textLength,
                   const char *text)
{
    if (!rtlTextToDecimal(target, length, precision, isSigned, textLength, text))
        throwError(errorDecimalRange, "Decimal value out of range");
}
