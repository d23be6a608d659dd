// Records what happens to index nodes in a file, for replay and analysis.
#pragma once

#include "platform/core/text.h"

#include <atomic>
#include <cstdint>
#include <initializer_list>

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
    EventPaused = 5,
    EventResumed = 6
};

class EventRecorder
{
public:
    /// Starts a recording.
    /// `options` may be "maxmb=N", which is the size at which the recording pauses (1024).
    /// `filename` is a plain name in the log directory, because it may come from a client. The file must not exist yet.
    /// Null creates a name from the component and the time.
    /// `held` starts the recording paused.
    /// Returns false if a recording is running, or if the file cannot be created.
    bool startRecording(const char *options, const char *filename, const char *component, bool held);
    /// Returns false if no recording is running; `audit` records the change itself.
    bool pauseRecording(bool pause, bool audit);
    /// Returns false if no recording is running; `summary` may be null.
    bool stopRecording(EventRecordingSummary *summary);
    bool isRecording() const { return active.load(std::memory_order_relaxed); }

    void record(RecordedEvent event, uint64_t id, uint64_t position, uint64_t size, uint64_t ns);
    void recordFile(uint64_t id, const char *name, uint64_t size); // also works while the recording is paused

private:
    friend EventRecorder &queryEventRecorder();
    constexpr EventRecorder() = default;
    void add(RecordedEvent event, std::initializer_list<uint64_t> numbers, const char *name = nullptr);

    std::atomic<bool> active{false}; // a recording is running and not paused
};
EventRecorder &queryEventRecorder(); // returns the only recorder of the process
