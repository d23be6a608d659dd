#pragma once

/// Writes a published flat file or index anew in so many parts, which the channels of a cluster read side by side; an
/// index gets a top-level key behind them. `target` is its name in the catalogue: that of the file itself, or another.
/// What had that name goes when the new parts are published, and stays when that fails.
void splitPublishedFile(const char *name, const char *target, unsigned numParts);
