#include "kzn/kznstate/eventrecording.h"
#include "platform/index/keycache.h"

bool startQuirnEventRecording(const char *options, const char *filename)
{
    EventRecorder &recorder = queryEventRecorder();
    if (!recorder.startRecording(options, filename, "quirn", true))
        return false;
    recordEventIndexInformation(); // has to come before any event that refers to it
    recorder.pauseRecording(false, false);
    return true;
}

bool stopQuirnEventRecording(EventRecordingSummary *summary) { return queryEventRecorder().stopRecording(summary); }
