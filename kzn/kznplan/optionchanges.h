#pragma once

/// Loaded queries keep the options of the process as they were. A reload that is forced makes those anew that are older
/// than the last change.
void noteOptionChanged();
unsigned countOptionChanges();
