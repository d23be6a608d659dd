// Keeps replaced query sets alive while agents may still be asked about them.
#pragma once

#include "platform/core/refcount.h"

void createDelayedReleaser();
/// Takes `goer` over and releases it after that many seconds, on the releaser's thread.
void delayedRelease(IInterface *goer, unsigned delaySeconds);
/// Returns when everything handed over is due and released. Repeatable.
void stopDelayedReleaser();
