#pragma once

class IPropertyTree;
class IpAddress;

/// Finds this node among the configured servers, lays the agent channels out over them and hands the whole layout to
/// the transport. Fills `myNode`, `myAgentEP` and `numChannels`. Call it once, after all options have been read.
void readStaticTopology();

/// Appends the "Access" statements of the named list to `out`, in order, with every list that it includes expanded in
/// its place. 1401 for a list that is missing or includes itself.
void getAccessList(const char *name, const IPropertyTree *topology, IPropertyTree *out);

/// True for one of this host's own addresses.
bool ipMatch(const IpAddress &address);
