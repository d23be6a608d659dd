// Makes the listeners that the configuration asks for.
#pragma once

class IPropertyTree;
class IZorvProtocolMsgSink;
class IZorvProtocolPluginContext;
struct FarmOptions;

/// Adds a listener for each "QuirnFarmProcess" to `socketListeners`, and starts them once all are made, because the
/// list must not change while requests run. Notes port, endpoint and TLS of the first farm that accepts commands, for
/// programs that call this node.
void startFarms(IZorvProtocolPluginContext &ctx);

/// Adds the rule of an "Access" element to those of a listener. Throws 1439 if the element is not valid.
void addAccessRule(const IPropertyTree &element, IZorvProtocolMsgSink &sink);

/// Adds the rules of the farm's access list to those of its listener. On a cluster, the operators' farm refuses
/// everybody except the nodes, unless its list allows them.
void addAccessRules(const FarmOptions &farm, IZorvProtocolMsgSink &sink);
