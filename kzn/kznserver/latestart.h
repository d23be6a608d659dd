#pragma once

#include "kzn/kznserver/activity.h"

/// Base of activities that may find out at their start that no row can pass. In this case their input never runs.
///
///     void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
///     {
///         CQuirnServerLateStartActivity::doStart(parentExtractSize, parentExtract, paused);
///         lateStart(parentExtractSize, parentExtract, helper.canMatchAny());
///     }
class CQuirnServerLateStartActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    void stop() override;
    void reset() override;

protected:
    void startInputs(unsigned, const byte *, bool) override {} // lateStart starts the input
    void lateStart(unsigned parentExtractSize, const byte *parentExtract, bool any);

    bool prefiltered = false; // the input was stopped at the start
    bool eof = false;         // no more rows; lateStart sets it, and so does the kind when it has returned all rows
};
