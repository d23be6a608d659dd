// The entry functions of the engine's shared library, for the programs that launch it.
#pragma once

extern "C" {

/// Runs a node until it is told to stop, or the one query that the configuration names. `defaultYaml` (may be null) has
/// the default configuration. Files, the environment and the arguments override it. The arguments are rewritten in
/// place. Returns 0 however the run ended, and 1 if the process could not even begin.
int quirn_main(int argc, const char **argv, const char *defaultYaml);

/// Calls `quirn_main` with a built-in configuration: no server, the agent in the process, every file dynamic, and no
/// log.
int start_query(int argc, const char **argv);

/// Returns the result of the run that has ended: 0, or 1 if start-up or the single query failed.
int quirn_exit_status();
}
