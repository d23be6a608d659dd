#pragma once

// What an author of query libraries includes: the contract with the engine.

#include "platform/loader/resources.h"
#include "platform/runtime/runtime.h"

#include <string>
