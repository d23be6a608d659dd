#pragma once

#include "kzn/kzn/errors.h"
#include "platform/core/error.h"
#include "platform/index/keyindex.h"
#include "platform/store/store.h"

#include <cerrno>

/// Returns whether all failures with this code may pass: see mayPass.
constexpr bool isPassingCode(int code)
{
    switch (code) {
    case errorNoReply:
    case errorUnknownQuery:
    case errorFileOpen:
    case errorDamagedIndex:
    case errorNoFileReply:
    case errorServerAborted:
    case errorTimeLimit:
    case errorPilk:
    case errorStore:
    case errorOutOfMemory:
        return true;
    default:
        return false;
    }
}

/// Returns whether a failure says nothing about the query or its data, because something could not be found out or had
/// only at that moment: nodes or the cluster store did not answer, agents had not loaded the query yet, a disk failed,
/// the node is stopping, memory or threads were short, or the machine was too busy to finish in time. The next attempt
/// may succeed.
///
/// This is the only list of such failures. Whoever keeps failures does not keep these, and a query cannot catch them:
/// its input may have more rows, which would be missing without a message.
inline bool mayPass(const IException &e)
{
    if (dynamic_cast<const IUserException *>(&e)) // a query's own failure may have any code
        return false;
    const int code = e.errorCode();
    const bool isSystems =
        e.errorAudience() == MSGAUD_operator && (code == EAGAIN || code == ENOMEM || code == EMFILE || code == ENFILE);
    return isPassingCode(code) || isSystems || dynamic_cast<const IPassingFailure *>(&e);
}
