#pragma once

#include "platform/observe/log.h"
#include "platform/observe/repeated.h"

/// Asks for something that only chooses a default, an order or a text of the log. If nobody can tell, returns
/// `otherwise`, and logs the reason. All other questions have to fail then.
template <class T, class Question> T getHint(T otherwise, const Question &ask)
{
    try {
        return ask();
    } catch (IException *e) {
        Owned<IException> failure(e);
        StringBuffer reason;
        if (isDueAgain(e->errorMessage(reason).text()))
            logOperatorWarning("%s. A default is used instead", reason.text());
        return otherwise;
    }
}
