// Control requests, with which operators inspect and change a running node. The element of such a request is named
// "control:" and a command.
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

/// Returns true for commands that only lock or unlock the connection, and run nothing.
bool isLockCommand(const char *name);

/// Returns false for commands that only report something, and lock nothing meanwhile.
bool isChangingCommand(const IPropertyTree &request);

/// Runs one command on this node only, and appends its reply. Only one command that changes something runs at a time.
/// The next one waits for at most 20 s, and then fails with 1407. Commands that only report something do not wait.
void doControlMessage(const IPropertyTree &control, StringBuffer &reply, const IQuirnContextLogger &logctx);
