// Keeps replaced query sets alive while the servers of other nodes may still ask their agents.
#pragma once

#include "platform/core/refcount.h"

void createDelayedReleaser();
/// Takes `goer` over and releases it after that many seconds, on the releaser's thread; at once when there is none, and
/// none can be started. While the cluster store is away nodes cannot follow each other: then nothing is released.
void delayedRelease(IInterface *goer, unsigned delaySeconds) noexcept;
/// Releases all that was handed over. Repeatable.
void stopDelayedReleaser();
