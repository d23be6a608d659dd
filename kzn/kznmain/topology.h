#pragma once

class IPropertyTree;
class IpAddress;

/// Finds this node among the configured servers, assigns the agent channels to the servers, and passes the whole layout
/// to the transport. Sets `myNode`, `myAgentEP` and `numChannels`. Call it once, after all options have been read.
void readStaticTopology();

/// Appends the "Access" statements of the named list to `out`, in order. If the list includes another list, the
/// statements of that list are in its place. Throws 1401 if a list is missing or includes itself.
void getAccessList(const char *name, const IPropertyTree *topology, IPropertyTree *out);

/// Returns whether the address is one of this host's own.
bool ipMatch(const IpAddress &address);
