#pragma once

class IQuirnAgentContext;
class QuirnPacketHeader;

/// Sends an agent what it needs of a file that `ctx` has resolved. The agent waits for it: when there is no such file
/// it is told so, and an internal error is raised here.
void answerFileCallback(IQuirnAgentContext &ctx, const QuirnPacketHeader &header, const char *lfn, bool isOpt,
                        bool isLocal, bool isPrivilegedUser);
