#pragma once

// Returns whether others can connect to this process by IPv6. Many machines in the same network can do this without
// being configured for it.
bool canOthersUseIPv6();
