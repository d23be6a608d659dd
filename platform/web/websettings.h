#pragma once
#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include <atomic>

/// How much outgoing web calls log. 0: nothing. 1: failed calls. 5 and above: also requests and responses, but never
/// those of blind requests.
extern std::atomic<unsigned> soapTraceLevel;

/// Sets the text that replaces line ends in logged requests and responses. Null or an empty text keeps the line ends.
/// Call it once, before the first call.
void setSoapSepString(const char *separator);
const char *querySoapSepString();

/// The certificate that this process shows to servers that request one.
class ClientCertificate : public CInterface
{
public:
    StringAttr certificate; // the name of a file
    StringAttr privateKey;  // the name of a file
    StringAttr passphrase;
};
