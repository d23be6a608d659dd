#pragma once

class IQuirnOutputQueueManager;

/// New. Agents are processes of their own, this one among them, and are reached over UDP.
[[nodiscard]] IQuirnOutputQueueManager *createUdpQueueManager(unsigned numWorkers, bool encrypted);
