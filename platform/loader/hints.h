#pragma once

// What the short forms tell the engine beyond the interface of their helpers. A build that does not know a hint does
// without it, so this file is no part of the stamp by which the engine knows the libraries of other builds.

/// For a keyed join, a flag beside KJcopiesinput: indexMatches accepts every row, so it need not be called.
constexpr unsigned KJacceptsall = 4;

/// For csvread, a flag beside those of disk reads: column i becomes field i, and no code of the query changes this.
constexpr unsigned VDRcolumnsinorder = 0x40000000;
