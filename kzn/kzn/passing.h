#pragma once

#include "kzn/kzn/errors.h"
#include "platform/core/error.h"
#include "platform/store/store.h"

#include <cerrno>

/// Returns whether a failure says nothing about the query or its data, because something could not be found out or had
/// only at that moment: nodes or the cluster store did not answer, agents had not loaded the query yet, the node is
/// stopping, memory or threads were short, or the machine was too busy to finish in time. The next attempt may succeed.
///
/// This is the only list of such failures. Whoever keeps failures does not keep these, and a query cannot catch them:
/// its input may have more rows, which would be missing without a message.
inline bool mayPass(const IException &e)
{
    if (dynamic_cast<const IUserException *>(&e)) // a query's own failure may have any code
        return false;
    const int code = e.errorCode();
    switch (code) { // the class does not tell, because activities wrap errors, and agents send them
    case errorNoReply:
    case errorUnknownQuery:
    case errorNoFileReply:
    case errorServerAborted:
    case errorTimeLimit:
    case errorPilk:
    case errorStore:
    case errorOutOfMemory:
        return true;
    default:
        return e.errorAudience() == MSGAUD_operator &&
               (code == EAGAIN || code == ENOMEM || code == EMFILE || code == ENFILE);
    }
}
