#pragma once

#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/core/types.h"

/// Define a static object of this type to run a library's init and exit with the process. Either may be null. `init`
/// returns false if it failed. Orders 0 to 99 are for the platform, and orders from 100 for the engine.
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

/// Runs all init hooks in order. If one fails, it runs the exit hooks of those that succeeded, and throws an error.
void InitModuleObjects();
/// Runs the exit hooks in reverse order, each once. You may call it again, or call InitModuleObjects afterwards.
void ExitModuleObjects();

/// If "--daemon" is among the arguments, continues as a background process. Returns true on success, and also without
/// the argument. Call it before any thread exists. The process that was started waits until the daemon calls
/// `daemonStarted`. Until then errors appear on its standard error. If the daemon ends earlier, the waiting process
/// ends with the same exit status.
bool checkCreateDaemon(int argc, const char **argv);
/// Tells who waits for the start that it has succeeded: the process that started the daemon, or systemd.
void daemonStarted();
/// If this process is a service of the type "notify": "READY=1", or "STATUS=" and what `systemctl status` shall show.
void tellSystemd(const char *state);

const char *queryBuildVersion();
/// Appends the stack of the calling thread, one frame per line.
StringBuffer &appendStackReport(StringBuffer &out);

uint64_t queryMachineMemory(); // bytes; 0: unknown

/// Values that are not known are 0.
struct HardwareInfo
{
    int cpus = 0;
    int speedMHz = 0;
    int memoryMB = 0;
    int primaryDiskGB = 0;
    int primaryFreeGB = 0;
    int secondaryDiskGB = 0;
    int secondaryFreeGB = 0;
    int nic = 0; // the speed of the fastest network card in Mbit/s
};
/// Never throws. The directories may be null.
void readHardwareInfo(HardwareInfo &info, const char *primaryDirectory, const char *secondaryDirectory);

/// Loads a shared library, whose code then runs in this process. So callers must refuse names from outside that contain
/// a separator or "..". The library is unloaded with the object, unless keepLoaded was called.
class SharedObject : public CInterface
{
public:
    ~SharedObject() override;
    /// Binds all symbols immediately and keeps them local. If it fails, it appends the reason.
    bool load(const char *path, StringBuffer *reason = nullptr);
    /// Returns null if there is no such symbol.
    void *find(const char *symbol) const;
    void keepLoaded() { kept = true; }

private:
    void unload();

    StringAttr path;
    void *handle = nullptr;
    bool kept = false;
};

/// Messages of the libraries that cannot use the log. They go to standard error until a sink is set.
enum BaseMessageKind
{
    baseDebug,
    baseWarning,
    baseError
};
void baseMessage(BaseMessageKind kind, const char *format, ...) __attribute__((format(printf, 2, 3)));
/// Pass null to write to standard error again.
void setBaseMessageSink(void (*sink)(BaseMessageKind kind, const char *text));
