#pragma once

class IQuirnOutputQueueManager;

/// Returns a new manager for agents that are processes of their own, including this one. They are reached over UDP.
[[nodiscard]] IQuirnOutputQueueManager *createUdpQueueManager(unsigned numWorkers, bool encrypted);
