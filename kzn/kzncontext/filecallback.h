#pragma once

class IQuirnAgentContext;
class QuirnPacketHeader;

/// Sends an agent what it needs of a file that `ctx` has resolved. An optional file that is missing has no parts. If
/// the file is needed, the agent, which waits for the answer, is told that there is none, and an error is raised here.
void answerFileCallback(IQuirnAgentContext &ctx, const QuirnPacketHeader &header, const char *lfn, bool isOpt,
                        bool isLocal, bool isPrivilegedUser);
