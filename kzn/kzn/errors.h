#pragma once

#include "platform/core/error.h"

// The engine's own codes. Those of the platform's libraries are in their headers. A code may have several texts.
// clang-format off
#define QUIRN_ERRORS(ERROR) \
    ERROR(errorNone, -1, "This error has no code of its own. The message says what failed.") \
    ERROR(errorFileExists, 99, "The file to write already exists, or a row is too long for an index.") \
    ERROR(errorSettings, 1401, "The configuration is not valid: options contradict each other, or the list of nodes is wrong. The message names the mistake.") \
    ERROR(errorSuspended, 1402, "The query is suspended: the node knows the query but cannot run it. The message gives the reason. If data is missing, publish the data and call `control/reload`. If the query was built for another version of Quirn, build and publish it again.") \
    ERROR(errorUnknownQuery, 1403, "The query does not exist, or the request names no query. Check the URL. `control/queries` lists the queries that are served.") \
    ERROR(errorJoinFlags, 1405, "A join has flags that cannot be combined.") \
    ERROR(errorNoReply, 1406, "No node that has the data answered, or the socket between the nodes failed. Check that all nodes are running and can reach each other.") \
    ERROR(errorTimeLimit, 1407, "The query reached its time limit, or a control command waited too long for another one. If a query is often too slow, look at `control/queryStats`, or raise its `timeLimit`.") \
    ERROR(errorMatchLimit, 1408, "A join found more matches for one row than its limit allows.") \
    ERROR(errorDataValue, 1409, "The request has a value that does not fit, or a value, result or file position cannot be read.") \
    ERROR(errorFile, 1410, "A file, folder or workunit was not found or cannot be opened. Check that the name in the message is published. To read a file by its path on this machine, use `--resolveLocally=true`.") \
    ERROR(errorVersion, 1411, "Two parts have different versions, such as a query and the engine, or a file and its copy. Build and publish the query again, or publish the data again.") \
    ERROR(errorPipeProgram, 1414, "An external program failed, or an activity cannot run on an agent.") \
    ERROR(errorLock, 1415, "A control command with `@lock` could not lock all nodes. Check that all nodes are running.") \
    ERROR(errorKeepRight, 1417, "The engine does not support this operation, such as a `dedup` that keeps more than one of the last rows.") \
    ERROR(errorAccessDenied, 1418, "This request is not allowed here. An access list denies it, or it is a command on the port for clients. Send commands to the port for operators.") \
    ERROR(errorTooManyActiveQueries, 1419, "Too many requests are running. Send the request again later. If this happens often, raise `numThreads` of the listener or add nodes.") \
    ERROR(errorFileOpen, 1420, "A part of a file could not be opened on any machine.") \
    ERROR(errorEmptyLoop, 1421, "A loop repeated too often without any rows.") \
    ERROR(errorIterations, 1422, "A loop reached its largest number of iterations, or the activities of a graph read from each other too deeply.") \
    ERROR(errorNotSorted, 1423, "The rows of a `sorted` activity are not in the order that it promises.") \
    ERROR(errorPilk, 1424, "The cluster store cannot be reached, or does not have the entry.") \
    ERROR(errorSortAlgorithm, 1426, "The sort algorithm is unknown. The default is used.") \
    ERROR(errorDiskSpace, 1429, "There is not enough disk space.") \
    ERROR(errorFetchedText, 1430, "A file does not have valid XML or JSON at the position of a fetched row.") \
    ERROR(errorMismatchedGroups, 1431, "The inputs of an activity have different groups.") \
    ERROR(errorMissingGroup, 1432, "An input of `combinegroup` has no row or group to combine.") \
    ERROR(errorSelection, 1433, "An activity selects inputs that do not exist, or selects an input twice.") \
    ERROR(errorKeyedMatchLimit, 1434, "A keyed join found more matches for one row than its limit allows, or the table of a lookup join is full.") \
    ERROR(errorBestValue, 1435, "A `topn` found a row that is better than the best possible value of its helper.") \
    ERROR(errorGraphResult, 1436, "A result of a graph was read before it was written, or does not have exactly one row.") \
    ERROR(errorStoredOnAgent, 1438, "An agent cannot read this stored value.") \
    ERROR(errorInvalidRule, 1439, "An access list has a rule that is not valid.") \
    ERROR(errorEdge, 1440, "A graph is not valid: the message names the activity and the mistake.") \
    ERROR(errorUnsupportedFormat, 1442, "The format of the reply, or the control command, is unknown.") \
    ERROR(errorQuerySet, 1443, "An entry of the query set is damaged or incomplete. Publish the query again.") \
    ERROR(errorStatsWorkUnit, 1444, "Statistics are not available, or cannot be stored.") \
    ERROR(errorPacketTooLarge, 1446, "A request to agents is longer than 16 MB.") \
    ERROR(errorInput, 1447, "An activity was connected to an input that it does not have.") \
    ERROR(errorWrongActivity, 1448, "An activity cannot be used in this way.") \
    ERROR(errorArgumentMissing, 1449, "A control command needs another argument.") \
    ERROR(errorNoPackages, 1450, "The node serves no queries.") \
    ERROR(errorNoFileReply, 1454, "The node that runs the query did not tell an agent where a file is.") \
    ERROR(errorAddress, 1455, "The address of a node cannot be resolved, or is listed twice.") \
    ERROR(errorLibrary, 1456, "No library with the expected name and interface is published.") \
    ERROR(errorDebugRequest, 1458, "A debugger command names something that does not exist, or cannot be used in the present state.") \
    ERROR(errorClientClosed, 1461, "The client closed the connection.") \
    ERROR(errorServerAborted, 1462, "The node stopped the request, for example because the node is stopping.") \
    ERROR(errorMissingOptFile, 1463, "An optional file is missing.") \
    ERROR(errorNoLibrary, 1464, "The workunit has no compiled library.") \
    ERROR(errorNoTarget, 1465, "The query set in the URL does not exist. Check the URL.") \
    ERROR(errorSecure, 1467, "No TLS connection to another node could be made.") \
    ERROR(errorMalformedRequest, 5302, "The request cannot be read. The message says what is wrong with it.")
// clang-format on

#define DECLARE_ERROR(name, code, meaning) constexpr int name = code;
QUIRN_ERRORS(DECLARE_ERROR)
#undef DECLARE_ERROR

/// Throws 1413, "Internal Error at FILE(LINE)", with the place of the call. For operations that a class does not offer.
[[noreturn]] inline void throwInternalError(const char *file = __builtin_FILE(), unsigned line = __builtin_LINE())
{
    throwErrorf(errorInternal, "Internal Error at %s(%u)", sanitizeSourceFile(file), line);
}
