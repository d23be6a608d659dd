#pragma once

#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/core/types.h"

/// A static object of this kind has a library's init and exit run with the process. Either may be null; init answers
/// false when it failed. Orders 0 to 99 are the platform's, those from 100 the engine's.
struct ModuleHooks
{
    ModuleHooks(unsigned order, bool (*init)(), void (*exit)());
    ~ModuleHooks();
    ModuleHooks(const ModuleHooks &) = delete;
    ModuleHooks &operator=(const ModuleHooks &) = delete;

    const unsigned order;
    bool (*const init)();
    void (*const exit)();
    bool running = false;
};

/// Runs all init hooks in order. When one fails, those that ran are undone and an error is raised.
void InitModuleObjects();
/// Runs the exit hooks in reverse order, each once. May be called again, and InitModuleObjects may follow.
void ExitModuleObjects();

/// One shared copy of equal texts, valid until releaseAtoms. Never for texts from outside: nothing is forgotten before.
const char *internText(const char *text);
/// Whoever keeps interned texts for longer than a call holds them meanwhile.
void holdAtoms();
void dropAtoms();
/// After ExitModuleObjects. Does nothing while someone holds them.
void releaseAtoms();

/// With "--daemon" among the arguments the process goes to the background. True also without it; false when it could
/// not. Before any thread exists. Whoever started it waits until `daemonStarted`, reads on standard error what goes
/// wrong before that, and gets the exit status of a daemon that ended without.
bool checkCreateDaemon(int argc, const char **argv);
void daemonStarted(); // nothing for a process that is no daemon

const char *queryBuildVersion();
/// The calling thread's stack, one frame a line.
StringBuffer &appendStackReport(StringBuffer &out);

/// What is unknown is 0.
struct HardwareInfo
{
    int cpus = 0;
    int speedMHz = 0;
    int memoryMB = 0;
    int primaryDiskGB = 0;
    int primaryFreeGB = 0;
    int secondaryDiskGB = 0;
    int secondaryFreeGB = 0;
    int nic = 0; // Mbit/s of the fastest network card
};
/// Never throws. Directories may be null.
void readHardwareInfo(HardwareInfo &info, const char *primaryDirectory, const char *secondaryDirectory);

/// A shared library opened as code: callers refuse names from outside that hold a separator or "..". Unloaded with the
/// object, unless kept.
class SharedObject : public CInterface
{
public:
    ~SharedObject() override;
    /// Binds all symbols now and keeps its names local. On failure the reason is appended.
    bool load(const char *path, StringBuffer *reason = nullptr);
    /// Null when there is none.
    void *find(const char *symbol) const;
    const char *queryPath() const { return path.get(); }
    void keepLoaded() { kept = true; }

private:
    void unload();

    StringAttr path;
    void *handle = nullptr;
    bool kept = false;
};

/// Messages of the libraries below the log: lines on standard error until a sink is set.
enum BaseMessageKind
{
    baseDebug,
    baseWarning,
    baseError
};
void baseMessage(BaseMessageKind kind, const char *format, ...) __attribute__((format(printf, 2, 3)));
/// Null brings standard error back.
void setBaseMessageSink(void (*sink)(BaseMessageKind kind, const char *text));
