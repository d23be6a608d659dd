#pragma once

#include "platform/core/buffer.h"
#include "platform/core/refcount.h"

#include <cstddef>
#include <functional>

/// A program run as a child, with its standard streams on pipes. One thread writes, one reads; abort from any.
class IPipeProcess : public IInterface
{
public:
    /// The command line is split at blanks; single and double quotes group, a backslash outside single quotes takes the
    /// next character as it is. No shell is involved. False when it was not started or is not allowed; title and
    /// directory may be null.
    virtual bool run(const char *title, const char *commandLine, const char *directory, bool input, bool output,
                     bool error = true, unsigned errorBufferSize = 65536, bool newProcessGroup = false) = 0;
    /// All of it. A program may end its input early, or not have started: what it does not read is dropped. Whether it
    /// has failed is for its exit code to say.
    virtual void write(size_t length, const void *data) = 0;
    virtual void closeInput() = 0;                            // may come again
    [[nodiscard]] virtual ISimpleReadStream *getOutput() = 0; // new reference; ends at once when nothing was started
    virtual unsigned wait() = 0; // exit code; 128 + signal number; 127 when it did not start; may come again
    /// Gives the program that long to end of itself, and drops what it still puts out. False: it goes on running.
    virtual bool endsWithin(unsigned ms) = 0;
    virtual bool hasError() = 0;                             // whether it has written anything to its error output
    virtual size_t readError(size_t length, void *data) = 0; // the next bytes of the kept error output; ~0 = failed
    virtual void abort() = 0;                                // ends the program; its reader and writer get an error
};

/// The programs that may be run: names separated by commas, "*" for any; an empty list allows none. A name without "/"
/// is found through PATH. Null: any program, for the engine's own commands.
/// `check` is called at least every 500 ms while a thread reads, writes or waits, and ends that by throwing.
IPipeProcess *createPipeProcess(const char *allowedPrograms, std::function<void()> check = {});
