#pragma once

enum DecimalError : int
{
    errorDecimalRange = 4181
};

/// Writes a text as a packed decimal of `length` bytes with `precision` digits after the point; no double on the way.
/// Blanks, a sign, digits, a point and more digits are read up to the first other character; surplus digits are rounded
/// half away from zero; no digits are 0. What does not fit leaves 0 there and throws errorDecimalRange.
void textToDecimal(void *target, unsigned length, unsigned precision, bool isSigned, unsigned textLength,
                   const char *text);
