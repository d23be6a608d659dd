#pragma once

/// Nothing about nodes is cached; kept for its callers.
void setNodeCaching(bool on);
