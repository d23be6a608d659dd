#pragma once

class IException;
class IOutOfMemoryException;

/// For when there is no memory for another: whoever fails for want of it still has something to tell. Borrowed.
IOutOfMemoryException &queryMemoryError() noexcept;

// For use within a catch block.

/// Releases what was thrown, without a word.
void dropCaught() noexcept;
/// What was thrown, with a reference for the caller. Also what is no IException becomes one, whatever the memory is
/// like.
[[nodiscard]] IException *takeCaught() noexcept;
/// The same, but with code and text of the caller's for what is neither an IException nor a lack of memory.
[[nodiscard]] IException *takeCaught(int codeOfOthers, const char *textOfOthers) noexcept;
/// The same: "Unknown exception caught at FILE:LINE".
[[nodiscard]] IException *takeCaughtAt(const char *file, unsigned line) noexcept;
