#pragma once

// What the short forms tell the engine beyond the interface of their helpers. A build that does not know a hint does
// without it, so this file is no part of the stamp by which the engine knows the libraries of other builds.

/// For a keyed join, a flag beside KJcopiesinput: indexMatches accepts every row, so it need not be called.
constexpr unsigned KJacceptsall = 4;
