#pragma once

/// If true, the parsed graphs of a workunit are kept for its next reader. Set this before the first workunit is opened.
extern bool workunitGraphCacheEnabled;
