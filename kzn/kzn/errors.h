#pragma once

#include "platform/core/error.h"

// All that is known of an error by its code. ERROR declares a constant of the engine. LIBRARY has a code that a library
// of the platform declares, if clients may receive it. A code may have several texts.
//
// - The HTTP status tells the client what to do. It may be different for some audience of the error.
// - `passes` marks failures that say nothing about the query (see mayPass).
// - docs/errors.md shows the text.
// clang-format off
#define QUIRN_ERRORS(ERROR, LIBRARY) \
    ERROR(errorNone, -1, badRequest, lasts, "This error has no code of its own. The message says what failed.") \
    ERROR(errorFileExists, 99, failed, lasts, "The file to write already exists, or a row is too long for an index.") \
    ERROR(errorSettings, 1401, failed, lasts, "The configuration is not valid: options contradict each other, or the list of nodes is wrong. The message names the mistake.") \
    ERROR(errorSuspended, 1402, unavailable, passes, "The query is suspended: the node knows the query but cannot run it. The message gives the reason. If data is missing, publish the data and call `control/reload`. If the query was built for another version of Quirn, build and publish it again.") \
    ERROR(errorUnknownQuery, 1403, notFound.but(MSGAUD_operator, unavailable), passes, "The query does not exist, or the request names no query. Check the URL. `control/queries` lists the queries that are served. If the status is 503, the query is about to be loaded: send the request again later.") \
    ERROR(errorJoinFlags, 1405, failed, lasts, "A join has flags that cannot be combined.") \
    ERROR(errorNoReply, 1406, unavailable, passes, "No node that has the data answered, or the socket between the nodes failed. Check that all nodes are running and can reach each other.") \
    ERROR(errorTimeLimit, 1407, failed, passes, "The query reached its time limit, or a control command waited too long for another one. If a query is often too slow, look at `control/queryStats`, or raise its `timeLimit`.") \
    ERROR(errorMatchLimit, 1408, failed, lasts, "A join found more matches for one row than its limit allows.") \
    ERROR(errorDataValue, 1409, badRequest, lasts, "The request has a value that does not fit, or a value, result or file position cannot be read.") \
    ERROR(errorFile, 1410, failed, lasts, "A file, folder or workunit was not found or cannot be opened. Check that the name in the message is published. To read a file by its path on this machine, use `--resolveLocally=true`. If a disk failed, the status is 503.") \
    ERROR(errorVersion, 1411, failed, lasts, "Two parts have different versions, such as a query and the engine, or a file and its copy. Build and publish the query again, or publish the data again.") \
    LIBRARY(1412, unavailable, passes, "There is not enough memory. Send the request again later, or to another node. If this happens often, raise `totalMemoryLimit`.") \
    LIBRARY(1413, failed, lasts, "The code of a query threw a C++ exception, or the engine itself has a fault.") \
    ERROR(errorPipeProgram, 1414, failed, lasts, "An external program failed, or an activity cannot run on an agent.") \
    ERROR(errorLock, 1415, failed, lasts, "A control command with `@lock` could not lock all nodes. Check that all nodes are running.") \
    ERROR(errorKeepRight, 1417, failed, lasts, "The engine does not support this operation, such as a `dedup` that keeps more than one of the last rows.") \
    ERROR(errorAccessDenied, 1418, forbidden, lasts, "This request is not allowed here. An access list denies it, or it is a command on the port for clients. Send commands to the port for operators.") \
    ERROR(errorTooManyActiveQueries, 1419, unavailable, passes, "Too many requests are running. Send the request again later. If this happens often, raise `numThreads` of the listener or add nodes.") \
    ERROR(errorFileOpen, 1420, unavailable, passes, "A part of a file could not be opened on any machine.") \
    ERROR(errorEmptyLoop, 1421, failed, lasts, "A loop repeated too often without any rows.") \
    ERROR(errorIterations, 1422, failed, lasts, "A loop reached its largest number of iterations, or the activities of a graph read from each other too deeply.") \
    ERROR(errorNotSorted, 1423, failed, lasts, "The rows of a `sorted` activity are not in the order that it promises.") \
    ERROR(errorPilk, 1424, unavailable, passes, "The cluster store cannot be reached, or does not have the entry.") \
    ERROR(errorSortAlgorithm, 1426, failed, lasts, "The sort algorithm is unknown. The default is used.") \
    ERROR(errorDiskSpace, 1429, failed, lasts, "There is not enough disk space.") \
    ERROR(errorFetchedText, 1430, failed, lasts, "A file does not have valid XML or JSON at the position of a fetched row.") \
    ERROR(errorMismatchedGroups, 1431, failed, lasts, "The inputs of an activity have different groups.") \
    ERROR(errorMissingGroup, 1432, failed, lasts, "An input of `combinegroup` has no row or group to combine.") \
    ERROR(errorSelection, 1433, failed, lasts, "An activity selects inputs that do not exist, or selects an input twice.") \
    ERROR(errorKeyedMatchLimit, 1434, failed, lasts, "A keyed join found more matches for one row than its limit allows.") \
    ERROR(errorBestValue, 1435, failed, lasts, "A `topn` found a row that is better than the best possible value of its helper.") \
    ERROR(errorGraphResult, 1436, failed, lasts, "A result of a graph was read before it was written, or does not have exactly one row.") \
    ERROR(errorStoredOnAgent, 1438, failed, lasts, "An agent cannot read this stored value.") \
    ERROR(errorInvalidRule, 1439, failed, lasts, "An access list has a rule that is not valid.") \
    ERROR(errorEdge, 1440, failed, lasts, "A graph is not valid: the message names the activity and the mistake.") \
    ERROR(errorUnsupportedFormat, 1442, badRequest, lasts, "The format of the reply, or the control command, is unknown.") \
    ERROR(errorQuerySet, 1443, failed, lasts, "An entry of the query set is damaged or incomplete. Publish the query again.") \
    ERROR(errorStatsWorkUnit, 1444, failed, lasts, "Statistics are not available, or cannot be stored.") \
    ERROR(errorPacketTooLarge, 1446, failed, lasts, "A request to agents is longer than 16 MB.") \
    ERROR(errorInput, 1447, failed, lasts, "An activity was connected to an input that it does not have.") \
    ERROR(errorWrongActivity, 1448, failed, lasts, "An activity cannot be used in this way.") \
    ERROR(errorArgumentMissing, 1449, badRequest, lasts, "A control command needs another argument.") \
    ERROR(errorNoPackages, 1450, notFound, lasts, "The node serves no queries.") \
    ERROR(errorNoFileReply, 1454, unavailable, passes, "The node that runs the query did not tell an agent where a file is.") \
    ERROR(errorAddress, 1455, failed, lasts, "The address of a node cannot be resolved, or is listed twice.") \
    ERROR(errorLibrary, 1456, failed, lasts, "No library with the expected name and interface is published.") \
    ERROR(errorDebugRequest, 1458, failed, lasts, "A debugger command names something that does not exist, or cannot be used in the present state.") \
    ERROR(errorClientClosed, 1461, failed, lasts, "The client closed the connection.") \
    ERROR(errorServerAborted, 1462, unavailable, passes, "The node stopped the request, for example because the node is stopping.") \
    ERROR(errorMissingOptFile, 1463, failed, lasts, "An optional file is missing.") \
    ERROR(errorNoLibrary, 1464, failed, lasts, "The workunit has no compiled library.") \
    ERROR(errorNoTarget, 1465, notFound, lasts, "The node does not serve the query set in the URL, which has the form `/QUERYSET/QUERY`. The log of the node names those that it serves.") \
    ERROR(errorSecure, 1467, failed, lasts, "No TLS connection to another node could be made.") \
    LIBRARY(3001, failed, lasts, "Data is damaged, or ends too early.") \
    LIBRARY(3002, failed, lasts, "A text is not a valid number, size or date, or a CSV file cannot be read.") \
    LIBRARY(3003, failed, lasts, "A regular expression is not valid.") \
    LIBRARY(3010, failed, lasts, "A text is not valid XML. If it is the request, the status is 400.") \
    LIBRARY(3011, failed, lasts, "A text is not valid JSON. If it is the request, the status is 400.") \
    LIBRARY(3013, failed, lasts, "XML or JSON is nested too deeply, or is too large. If it is the request, the status is 400.") \
    LIBRARY(3014, failed, lasts, "The configuration file cannot be read.") \
    LIBRARY(3021, failed, lasts, "A secret is missing, or other users can read its file.") \
    LIBRARY(3030, failed, lasts, "The query needs more memory than its `memoryLimit` allows.") \
    LIBRARY(3041, unavailable, passes, "An agent could not send its reply to the node that runs the query. Check the network between the nodes.") \
    LIBRARY(3102, failed, lasts, "A value is too long for its field.") \
    LIBRARY(3103, failed, lasts, "A row format is not valid, or does not have the named field.") \
    LIBRARY(3104, failed, lasts, "The rows do not have the fields that the query needs.") \
    LIBRARY(3105, failed.but(MSGAUD_user, badRequest), lasts, "A condition on a field is not valid. If it comes from the request, the status is 400.") \
    LIBRARY(3109, failed, lasts, "A number is too large for its field.") \
    LIBRARY(3212, failed.but(MSGAUD_operator, unavailable), passes, "The reply is too large. If the status is 503, replies that were not read yet take all the memory and disk space that they may have: send the request again later.") \
    LIBRARY(3213, tooLarge.but(MSGAUD_operator, unavailable), passes, "The request takes too much memory. If the status is 503, all requests take too much together: send the request again later.") \
    LIBRARY(3220, failed, lasts, "A call to a web service failed.") \
    LIBRARY(4101, failed, lasts, "A file is not an index.") \
    LIBRARY(4102, unavailable, passes, "An index file is damaged. Publish the data again.") \
    LIBRARY(4121, unavailable, passes, "The cluster store cannot be reached.") \
    ERROR(errorMalformedRequest, 5302, badRequest, lasts, "The request cannot be read. The message says what is wrong with it.")
// clang-format on

#define DECLARE_ERROR(name, code, ...) constexpr int name = code;
#define IGNORE_ERROR(...)
QUIRN_ERRORS(DECLARE_ERROR, IGNORE_ERROR)
#undef DECLARE_ERROR
#undef IGNORE_ERROR

/// Throws 1413, "Internal Error at FILE(LINE)", with the place of the call. For operations that a class does not offer.
[[noreturn]] inline void throwInternalError(const char *file = __builtin_FILE(), unsigned line = __builtin_LINE())
{
    throwErrorf(errorInternal, "Internal Error at %s(%u)", sanitizeSourceFile(file), line);
}
