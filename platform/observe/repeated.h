#pragma once

/// For messages about something that is tried repeatedly, such as opening a missing file. Returns false if the
/// same text came within the last ten minutes. Then do not log it.
bool isDueAgain(const char *text);
