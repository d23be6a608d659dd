#pragma once

class QuirnPacketHeader;
class StringBuffer;

// While it serves a request, an agent may ask the server that sent it. The answer, or the refusal, repeats a name by
// which the agent recognises its question.

/// Writes the name of a question to the debugger. The question begins with `sequence`.
StringBuffer &getDebugCallbackId(int sequence, StringBuffer &out);
/// Gets the name of any question. Returns false if the question is malformed.
bool getCallbackName(const QuirnPacketHeader &header, const void *question, unsigned length, StringBuffer &name);
