#include "kzn/kznqueue/callback.h"

#include "kzn/kzn/packetheader.h"
#include "platform/core/text.h"

#include <cstring>

StringBuffer &getDebugCallbackId(int sequence, StringBuffer &out)
{
    return out.appendFormat(".debug.%x", unsigned(sequence));
}

bool getCallbackName(const QuirnPacketHeader &header, const void *question, unsigned length, StringBuffer &name)
{
    if (header.activityId == QUIRN_DEBUGCALLBACK) {
        int sequence;
        if (length < sizeof(sequence))
            return false;
        memcpy(&sequence, question, sizeof(sequence));
        getDebugCallbackId(sequence, name);
        return true;
    }
    constexpr unsigned flags = 2; // bytes in front of a file's name
    auto text = static_cast<const char *>(question);
    if (length <= flags || text[length - 1])
        return false;
    name.append(text + flags);
    return true;
}
