// The listeners that the configuration asks for.
#pragma once

class IZorvProtocolPluginContext;

/// Makes a listener for each "QuirnFarmProcess" into `socketListeners`, and starts them once all are made: nobody
/// changes that list while requests run. Notes port, endpoint and TLS of the first farm for those who call this node.
void startFarms(IZorvProtocolPluginContext &ctx);
