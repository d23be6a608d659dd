// Which version of a query a node serves, and what it tells others about it.
#pragma once

#include "platform/core/types.h"

/// How far a node has come with the published version.
enum class PublishedState : byte
{
    failed,       // it cannot be loaded
    valuesFailed, // the values that its runs share could not be computed, but the next attempt may succeed
    hindered,     // other nodes have not loaded it yet, so agents cannot be asked for it
    lacksValues,  // they are being computed
    ready
};

/// What the node has served until now. A version that has failed counts as nothing.
enum class Online : byte
{
    nothing,
    older,
    same // the published version
};

struct VersionChoice
{
    enum Served : byte
    {
        published,
        online // what was served before, if there is anything
    } served;
    enum Told : byte
    {
        nothing,
        delay,
        failure,
        outage // a failure, and there is no earlier version to go on with
    } told;

    bool operator==(const VersionChoice &) const = default;
};

/// A version that works is only replaced by one that is ready. If there is none, requests get the published version as
/// soon as agents can be asked for it. They then wait for its values, or get the reason why it has failed.
constexpr VersionChoice chooseVersion(PublishedState state, Online before)
{
    using enum VersionChoice::Served;
    using enum VersionChoice::Told;
    constexpr VersionChoice choices[][3] = {
        // nothing              older               same
        {{published, outage}, {online, failure}, {online, failure}},       // failed
        {{published, outage}, {online, failure}, {published, failure}},    // valuesFailed
        {{online, delay}, {online, delay}, {published, nothing}},          // hindered
        {{published, delay}, {online, delay}, {published, nothing}},       // lacksValues
        {{published, nothing}, {published, nothing}, {published, nothing}} // ready
    };
    return choices[unsigned(state)][unsigned(before)];
}
