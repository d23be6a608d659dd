#pragma once

class IQuirnAgentContext;
class QuirnPacketHeader;

/// Sends an agent what it needs to know about a file that `ctx` has resolved. An optional file that is missing has no
/// parts. If the file cannot be found, or a file is missing that is not optional, the agent is told not to wait, and an
/// error is raised here.
void answerFileCallback(IQuirnAgentContext &ctx, const QuirnPacketHeader &header, const char *lfn, bool isOpt,
                        bool isLocal, bool isPrivilegedUser);
