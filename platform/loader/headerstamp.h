#pragma once

/// A hash of the code that query libraries and the engine share: querylib.h and all that it includes, without comments,
/// blanks and the short forms that libraries alone compile. Both call each other's virtual functions and read each
/// other's members, so each library holds the stamp with which it was built, and none with another is opened. The build
/// writes it.
extern const char *const headerStamp;
