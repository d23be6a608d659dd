#pragma once

/// A hash of querylib.h and of all that it includes. Query code and the engine call each other's virtual functions and
/// read each other's members, so each library holds the stamp with which it was built, and none with another is opened.
/// The build writes it.
extern const char *const headerStamp;
