#include "platform/store/nodegroup.h"

void setNodeCaching(bool) {}
