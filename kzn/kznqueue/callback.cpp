/*
 * Derives the name that identifies an agent's question: from the sequence number for the debugger,
 * otherwise from the file name in the question.
 */
#include "kzn/kznqueue/callback.h"

#include "kzn/kzn/packetheader.h"
#include "kzn/kznfile/filequestion.h"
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
        // Copied, because the question's bytes need not be aligned for an int. Sequence 26 gives
        // ".debug.1a".
        memcpy(&sequence, question, sizeof(sequence));
        getDebugCallbackId(sequence, name);
        return true;
    }
    FileQuestion ofFile;
    if (!ofFile.read(question, length))
        return false;
    name.append(ofFile.name);
    return true;
}
