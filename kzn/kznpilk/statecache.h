// What was last read from the cluster store, for the time when it cannot be reached.
#pragma once

void releaseQuirnStateCache(); ///< from memory only: the next use reads the file again
