#pragma once

enum DecimalError : int
{
    errorDecimalRange = 4181
};

/// Writes a text as a packed decimal of `length` bytes, with `precision` digits after the point. The value is never
/// converted to a double.
/// Blanks, a sign, digits, a point and more digits are read up to the first other character. Surplus digits are
/// rounded, and halves away from zero. A text without digits is 0. If the number does not fit, the target is set to 0
/// and errorDecimalRange is thrown.
void textToDecimal(void *target, unsigned length, unsigned precision, bool isSigned, unsigned textLength,
                   const char *text);
