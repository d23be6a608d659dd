#pragma once
#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include <atomic>

/// How much outgoing web calls log. 0: nothing; 1: failed calls; 5 and above: requests and responses as well, never
/// those of blind requests.
extern std::atomic<unsigned> soapTraceLevel;

/// Text that stands for line ends in logged requests and responses. Null or empty: line ends stay. To be set once,
/// before the first call.
void setSoapSepString(const char *separator);
const char *querySoapSepString();

/// What this process shows to servers that ask for a client certificate.
class ClientCertificate : public CInterface
{
public:
    StringAttr certificate; // file name
    StringAttr privateKey;  // file name
    StringAttr passphrase;
};
