#pragma once

/// An allocator sets this for the first row that it makes. The next row writer on the thread clears it, and compares its
/// format with the one that the rows should have. So the check costs the other rows nothing.
extern constinit thread_local bool rtlIsFirstRow __attribute__((tls_model("initial-exec")));
