// The entry functions of the engine's shared library, for the programs that launch it.
#pragma once

extern "C" {

/// Runs a node until it is told to stop, or the one query that the configuration names. `defaultYaml` (may be null)
/// is the configuration on which files, the environment and the arguments build. The arguments are rewritten in
/// place. Returns 0 however the run ended; 1 when the process could not even begin.
int quirn_main(int argc, const char **argv, const char *defaultYaml);

/// `quirn_main` with a built-in configuration: no server, agent in process, every file dynamic, no log.
int start_query(int argc, const char **argv);

/// How the run that has ended really went: 0, or 1 when start-up or the single query failed.
int quirn_exit_status();
}
