#pragma once

class QuirnPacketHeader;
class StringBuffer;

// While it serves a request, an agent may ask the server that sent it. The answer, or the refusal, repeats a name by
// which the agent knows its question.

/// The name of a question to the debugger, which begins with `sequence`.
StringBuffer &getDebugCallbackId(int sequence, StringBuffer &out);
/// The name of any question. False when it is malformed.
bool getCallbackName(const QuirnPacketHeader &header, const void *question, unsigned length, StringBuffer &name);
