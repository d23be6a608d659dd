#pragma once

// The interfaces of all helpers. The comment after each one names the kinds of activities that use it.

#include "platform/runtime/activities/call.h"
#include "platform/runtime/activities/control.h"
#include "platform/runtime/activities/disk.h"
#include "platform/runtime/activities/fetch.h"
#include "platform/runtime/activities/flags.h"
#include "platform/runtime/activities/framework.h"
#include "platform/runtime/activities/index.h"
#include "platform/runtime/activities/project.h"
#include "platform/runtime/activities/relational.h"
#include "platform/runtime/activities/result.h"
#include "platform/runtime/activities/write.h"
