#pragma once

#include "platform/core/buffer.h"
#include "platform/core/refcount.h"

#include <cstddef>
#include <functional>

/// Runs a program as a child process, with its standard streams on pipes. One thread writes and one reads. Any thread
/// may call `abort`.
class IPipeProcess : public IInterface
{
public:
    /// Starts the program. The command line is split at blanks. Single and double quotes group words, and a backslash
    /// outside single quotes takes the next character literally. No shell is involved. Returns false if the program
    /// could not be started or is not allowed. The title and the directory may be null.
    virtual bool run(const char *title, const char *commandLine, const char *directory, bool input, bool output,
                     bool error = true, unsigned errorBufferSize = 65536, bool newProcessGroup = false) = 0;
    /// Writes all of the data. A program may close its input early, or may not have started; then the rest of the data
    /// is dropped. Only the exit code tells whether the program failed.
    virtual void write(size_t length, const void *data) = 0;
    virtual void closeInput() = 0;                            // may be called again
    [[nodiscard]] virtual ISimpleReadStream *getOutput() = 0; // new reference; ends immediately if nothing was started
    /// Returns the exit code, 128 + the signal number, or 127 if the program did not start; may be called again.
    virtual unsigned wait() = 0;
    /// Gives the program up to `ms` to end by itself, and drops its remaining output. Returns false if it is still
    /// running.
    virtual bool endsWithin(unsigned ms) = 0;
    virtual bool hasError() = 0; // returns whether the program has written to its error output
    /// Reads the next bytes of the error output that was kept; 0: there are none.
    virtual size_t readError(size_t length, void *data) = 0;
    virtual void abort() = 0; // ends the program; its reader and its writer get an error
};

/// `allowedPrograms` are the programs that may be run: names separated by commas, or "*" for any program. An empty list
/// allows none. A name without "/" is searched in PATH. Null allows any program, and is for the engine's own commands.
/// `check` is called at least every 500 ms while a thread reads, writes or waits. It can end this by throwing.
IPipeProcess *createPipeProcess(const char *allowedPrograms, std::function<void()> check = {});
