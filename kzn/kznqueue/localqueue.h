#pragma once

class IQuirnOutputQueueManager;

/// Returns a new manager for an agent in this process: requests go straight to its queues, and replies straight to the
/// threads that wait for them.
[[nodiscard]] IQuirnOutputQueueManager *createLocalQueueManager(unsigned numWorkers);
