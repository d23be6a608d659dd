#include "platform/udp/transport.h"

IQuirnOutputQueueManager *QOQ = nullptr;
