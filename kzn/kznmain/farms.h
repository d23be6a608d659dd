// The listeners that the configuration asks for.
#pragma once

class IPropertyTree;
class IZorvProtocolMsgSink;
class IZorvProtocolPluginContext;

/// Makes a listener for each "QuirnFarmProcess" into `socketListeners`, and starts them once all are made: nobody
/// changes that list while requests run. Notes port, endpoint and TLS of the first farm that
/// accepts commands, for those who call this node.
void startFarms(IZorvProtocolPluginContext &ctx);

/// Adds the rule of an "Access" element to a listener's; 1439 when it is none.
void addAccessRule(const IPropertyTree &element, IZorvProtocolMsgSink &sink);
