#pragma once

class ARowBuilder;
struct IOutputMetaData;

/// Announces a row that is the first of a run, or of some rows. The next row writer on the thread then compares its
/// format with the one that the row should have, so other rows need no check.
struct RtlFirstRow
{
    bool isAnnounced = false;
    const ARowBuilder *builder = nullptr; // null: the builder has an allocator, which knows the format
    IOutputMetaData *format = nullptr;    // of the row in `builder`
};
extern constinit thread_local RtlFirstRow rtlFirstRow __attribute__((tls_model("initial-exec")));

/// Announces the row of a builder without such an allocator, as long as this object exists. A null builder announces
/// nothing.
class RtlFirstRowScope
{
public:
    RtlFirstRowScope(const ARowBuilder *builder, IOutputMetaData *format) : isUsed(builder)
    {
        if (isUsed)
            rtlFirstRow = {true, builder, format};
    }
    ~RtlFirstRowScope()
    {
        if (isUsed)
            rtlFirstRow = {};
    }
    RtlFirstRowScope(const RtlFirstRowScope &) = delete;
    RtlFirstRowScope &operator=(const RtlFirstRowScope &) = delete;

private:
    const bool isUsed;
};
