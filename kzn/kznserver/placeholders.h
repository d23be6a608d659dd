#pragma once

#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activity.h"

/// Helper of activities that no query describes.
class CPseudoArg : public CVundSinkArgOf<IHVundArg>
{
};

/// Takes the place of an activity of the graph that is never used.
class CPseudoActivity : public CQuirnServerActivity
{
public:
    CPseudoActivity() : CQuirnServerActivity(*new CPseudoArg) {}
    const void *nextRow() override { throwInternalError(); }
};
