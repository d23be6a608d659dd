#pragma once

class IException;
class IOutOfMemoryException;

/// Returns a borrowed error that can be thrown even if there is no memory for a new one.
IOutOfMemoryException &queryMemoryError() noexcept;

// Call these functions only within a catch block.

/// Releases the exception without reporting it.
void dropCaught() noexcept;
/// Returns the exception with a reference for the caller. An exception that is not an IException is converted to one.
/// This works even if there is no memory.
[[nodiscard]] IException *takeCaught() noexcept;
/// Does the same, but uses the given code if the exception is neither an IException nor a lack of memory. The text is
/// for exceptions that have none of their own.
[[nodiscard]] IException *takeCaught(int codeOfOthers, const char *textOfOthers) noexcept;
/// Does the same, with the text "Unknown exception caught at FILE:LINE".
[[nodiscard]] IException *takeCaughtAt(const char *file, unsigned line) noexcept;
