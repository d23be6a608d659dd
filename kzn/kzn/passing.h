#pragma once

#include "kzn/kzn/errorkinds.h"
#include "kzn/kzn/errors.h"
#include "platform/core/errorof.h"

#include <cerrno>

/// Returns whether all failures with this code may pass: see mayPass.
inline bool isPassingCode(int code)
{
    const ErrorKind *kind = findErrorKind(code);
    return kind && kind->passes;
}

/// Returns whether a failure says nothing about the query or its data, because something could not be found out or had
/// only at that moment: nodes or the cluster store did not answer, agents had not loaded the query or lacked its files,
/// a disk was full or failed, the node is stopping, memory or threads were short, or the machine was too busy to finish
/// in time. The next attempt may succeed.
///
/// The list of such failures is the column `passes` of QUIRN_ERRORS. Whoever keeps failures does not keep these, and a
/// query cannot catch them: its input may have more rows, which would be missing without a message.
inline bool mayPass(const IException &e)
{
    if (dynamic_cast<const IUserException *>(&e)) // a query's own failure may have any code
        return false;
    const int code = e.errorCode(); // the class does not tell, because activities wrap errors, and agents send them
    const bool isSystems =
        e.errorAudience() == MSGAUD_operator && (code == EAGAIN || code == ENOMEM || code == EMFILE || code == ENFILE ||
                                                 code == ENOSPC || code == EDQUOT || code == EIO);
    return isPassingCode(code) || isSystems || dynamic_cast<const IPassingFailure *>(&e);
}
