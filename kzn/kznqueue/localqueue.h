#pragma once

class IQuirnOutputQueueManager;

/// New. The agent is in this process: requests go straight to its queues, and replies straight to who waits for them.
[[nodiscard]] IQuirnOutputQueueManager *createLocalQueueManager(unsigned numWorkers);
