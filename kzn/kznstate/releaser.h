// Keeps replaced query sets alive while the servers of other nodes may still ask their agents.
#pragma once

#include "platform/core/refcount.h"

void createDelayedReleaser();
/// Takes `goer` over and releases it after that many seconds, on the releaser's thread; at once when there is none.
void delayedRelease(IInterface *goer, unsigned delaySeconds);
/// Releases all that was handed over. Repeatable.
void stopDelayedReleaser();
