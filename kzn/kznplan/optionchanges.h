#pragma once

/// Call this after an option of the process was changed. Loaded queries keep the earlier values. A forced reload makes
/// the queries again that are older than the last change.
void noteOptionChanged();
unsigned countOptionChanges();
