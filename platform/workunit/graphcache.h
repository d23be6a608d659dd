#pragma once

/// True: the parsed graphs of a workunit are kept for its next reader. Set before the first workunit is opened.
extern bool workunitGraphCacheEnabled;
