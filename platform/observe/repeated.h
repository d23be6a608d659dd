#pragma once

/// For messages of something that is tried again and again, such as a file that is missing. False when the same text
/// has been logged within the last ten minutes: then leave it out.
bool isDueAgain(const char *text);
