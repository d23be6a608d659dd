// What operators ask of a running node: control requests, whose element is named "control:" and a command.
#pragma once

#include "platform/core/text.h"

class CascadeManager;
class IException;
class IPropertyTree;
class IQuirnContextLogger;
class IZorvProtocolMsgSink;
class SocketEndpoint;

/// Answers a control request that came to the listener of that endpoint. Appends to the reply, which may stay empty.
void answerControlRequest(CascadeManager &cascade, IZorvProtocolMsgSink &sink, const SocketEndpoint &ep,
                          const IPropertyTree &request, StringBuffer &reply);

/// True for the commands that leave the connection with a lock, or without one, and run nothing.
bool isLockCommand(const char *name);

/// False for commands that only tell something, and lock nothing meanwhile.
bool isChangingCommand(const IPropertyTree &request);

/// Runs one command on this node alone and appends its reply. One that changes something runs at a time; the next waits
/// for 20 s at most, then 1407. Those that only tell something wait for nobody.
void doControlMessage(const IPropertyTree &control, StringBuffer &reply, const IQuirnContextLogger &logctx);

/// The reference of all commands as Markdown, made from their table.
StringBuffer &describeControlCommands(StringBuffer &out);
