#include "kzn/kzn/settings.h"

StringBuffer quirnName, fileNameServicePilk;
StringArray allQuerySetNames;
std::vector<std::pair<unsigned, unsigned>> agentChannels;
std::map<std::string, int> preferredClusters;
StringBuffer allowedPipePrograms;
StringBuffer pluginDirectory, queryDirectory, spillDirectory, logDirectory;
HardwareInfo hdwInfo;
