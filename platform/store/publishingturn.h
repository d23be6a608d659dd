#pragma once

#include "platform/store/store.h"

#include <string>

/// Processes that publish queries or data in the same store take turns, in the order in which they come. Otherwise one
/// would replace or remove what another is still working with. The turn ends with this object, or with its process.
class PublishingTurn
{
public:
    /// Waits for the others, and prints for whom. Needs a session with the store. A process that was started with the
    /// variable publishes for the one that has the turn, so it does not wait, and ends with that one.
    PublishingTurn();

    /// Returns the environment variable of processes that publish for this one, as NAME=VALUE.
    const std::string &queryVariable() const { return variable; }

private:
    Owned<IRemoteConnection> lock; // null: another process has it
    std::string variable;
};
