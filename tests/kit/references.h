#pragma once

#include "platform/core/text.h"

/// Appends the tables of docs/options.md. They are made from the tables that are used to read the options.
StringBuffer &describeOptions(StringBuffer &out);
/// Appends the tables of docs/control.md. They are made from the table of commands.
StringBuffer &describeControlCommands(StringBuffer &out);
