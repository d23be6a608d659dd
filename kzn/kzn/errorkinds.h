#pragma once

#include "platform/core/error.h"

#include <span>

/// What an HTTP client is told when its request fails: a literal, with the number first.
struct ErrorStatus
{
    const char *usual;
    MessageAudience audience = MSGAUD_none;
    const char *ofAudience = nullptr; // for errors with that audience; null: the usual status

    /// Returns a status that is different for errors with that audience.
    constexpr ErrorStatus but(MessageAudience other, const ErrorStatus &then) const
    {
        return {usual, other, then.usual};
    }
};

/// A row of QUIRN_ERRORS.
struct ErrorKind
{
    int code;
    ErrorStatus status;
    bool passes;
    const char *meaning;
};

std::span<const ErrorKind> allErrorKinds();
const ErrorKind *findErrorKind(int code); ///< returns null if the table does not have the code
/// Returns the HTTP status for a request that fails with this error.
const char *queryHttpStatus(const IException &e);
