#pragma once

// Others can connect to this process by IPv6, which many machines in one network can without being set up for it.
bool canOthersUseIPv6();
