#pragma once

struct IHVundArg;

/// Takes the new helper of an activity and returns it. A helper only knows what the request has chosen after its
/// onStart. An activity that asks earlier gets the answers for a request that has chosen nothing: rows are missing, and
/// nothing fails. So in the debug build, the process ends if anything asks such a helper before its onStart. The output
/// format is always known.
///
/// Flags that are needed earlier belong to the factory: see CQuirnServerActivityFactory::askFixedFlags.
[[nodiscard]] IHVundArg *silentUntilStart(IHVundArg *made);

/// While this exists, the helper can be used before its onStart. Use it only for what no request can choose, such as
/// formats.
class EarlyUse
{
public:
    explicit EarlyUse(IHVundArg &borrowed);
    ~EarlyUse();
    EarlyUse(const EarlyUse &) = delete;
    EarlyUse &operator=(const EarlyUse &) = delete;

private:
    IHVundArg *const helper; // null: it was not silent
};

#ifndef QUIRN_DEBUG
inline IHVundArg *silentUntilStart(IHVundArg *made) { return made; }
inline EarlyUse::EarlyUse(IHVundArg &) : helper(nullptr) {}
inline EarlyUse::~EarlyUse() = default;
#endif
