#pragma once

/// A hash of the code that query libraries and the engine share: querylib.h and all that it includes. Comments, blanks
/// and the short forms that only libraries compile are left out. Libraries and the engine call each other's virtual
/// functions and read each other's members. So each library contains the stamp of its build, and libraries with another
/// stamp are not opened. The build writes this hash.
extern const char *const headerStamp;
