#include "platform/web/websettings.h"

std::atomic<unsigned> soapTraceLevel{1};

static StringAttr soapSeparator;

void setSoapSepString(const char *separator) { soapSeparator.set(separator); }

const char *querySoapSepString() { return soapSeparator.isEmpty() ? "\n" : soapSeparator.get(); }
