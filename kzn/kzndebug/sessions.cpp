#include "kzn/kznplan/debugging.h"

#include "platform/debugger/debugger.h"
#include "platform/threads/lock.h"

#include <map>
#include <string>
#include <vector>

namespace {

class CQuirnDebugSessionManager final : public CInterfaceOf<IQuirnDebugSessionManager>
{
public:
    void registerDebugId(const char *id, IDebuggerContext *context) override
    {
        Linked<IDebuggerContext> entry(context); // the previous entry is released outside of the lock
        WriteLockScope block(debugLock);
        std::swap(debuggerContexts[id], entry);
    }
    void deregisterDebugId(const char *id, const IDebuggerContext *context) override
    {
        Linked<IDebuggerContext> ended;
        WriteLockScope block(debugLock);
        const auto found = debuggerContexts.find(id);
        if (found == debuggerContexts.end() || found->second.get() != context)
            return;
        std::swap(ended, found->second);
        debuggerContexts.erase(found);
    }
    IDebuggerContext *lookupDebuggerContext(const char *id) override
    {
        ReadLockScope block(debugLock);
        const auto found = debuggerContexts.find(id);
        return found == debuggerContexts.end() ? nullptr : found->second.getLink();
    }
    void forEach(const std::function<void(IDebuggerContext &)> &visit) override
    {
        std::vector<Linked<IDebuggerContext>> sessions;
        {
            ReadLockScope block(debugLock);
            for (const auto &entry : debuggerContexts)
                sessions.push_back(entry.second);
        }
        for (const auto &session : sessions)
            visit(*session);
    }

private:
    ReadWriteLock debugLock;
    std::map<std::string, Linked<IDebuggerContext>, std::less<>> debuggerContexts GUARDED_BY(debugLock);
};

} // namespace

IQuirnDebugSessionManager *queryQuirnDebugSessionManager()
{
    static const Owned<IQuirnDebugSessionManager> sessions(new CQuirnDebugSessionManager);
    return sessions.get();
}
