#pragma once

#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activity.h"

/// The helper of activities that no query describes.
class CPseudoArg : public CVundSinkArgOf<IHVundArg>
{
};

/// Fills the places of a graph's activities that are never used.
class CPseudoActivity : public CQuirnServerActivity
{
public:
    CPseudoActivity() : CQuirnServerActivity(*new CPseudoArg) {}
    const void *nextRow() override { throwInternalError(); }
};
