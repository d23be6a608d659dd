// Records what happens to index nodes and queries into a file, for replay and analysis.
#pragma once

#include "platform/core/text.h"

#include <atomic>
#include <cstdint>

struct EventRecordingSummary
{
    unsigned numEvents = 0;
    StringAttr filename;
    uint64_t totalSize = 0;
};

enum RecordedEvent : uint8_t
{
    EventFile = 1,
    EventNodeHit = 2,
    EventNodeMiss = 3,
    EventNodeLoaded = 4,
    EventQueryStart = 5,
    EventQueryStop = 6,
    EventPaused = 7,
    EventResumed = 8
};

class EventRecorder
{
public:
    /// `filename` is a plain name in the log directory (it may come from a client) and must not exist yet; null: one
    /// made of component and time. `options` is a comma list: "index" (the default) node events, "query" starts and
    /// stops, "maxmb=N" the size at which recording pauses (1024). `held` starts paused. False: started already, or
    /// the file cannot be made.
    bool startRecording(const char *options, const char *filename, const char *component, bool held);
    bool pauseRecording(bool pause, bool audit);        // audit: the change itself is recorded; false when not started
    bool stopRecording(EventRecordingSummary *summary); // null allowed; false when not started
    bool isRecording() const { return active.load(std::memory_order_relaxed); }

    void record(RecordedEvent event, uint64_t id, uint64_t position, uint64_t size, uint64_t ns);
    void recordFile(uint64_t id, const char *name, uint64_t size); // also while paused

    void pauseWriting() { active.store(false, std::memory_order_relaxed); } // for the recorder's own thread

private:
    friend EventRecorder &queryEventRecorder();
    constexpr EventRecorder() = default;

    std::atomic<bool> active{false}; // started and not paused
};
EventRecorder &queryEventRecorder(); // the process's one
